import type { Page } from 'puppeteer-core';

const ROUNDS = 7;

/** Resolves two frames later: by then, what is in the document now has been painted. */
export const PAINTED = `new Promise((resolve) =>
  requestAnimationFrame(() => requestAnimationFrame(() => resolve(performance.now()))))`;

/**
 * Returns how long the longest frame takes when `step` runs in each frame. `step` is the text of a
 * function that runs in the page and gets the number of the frame.
 */
async function longestFrame(page: Page, step: string, frames = 120): Promise<number> {
  return (await page.evaluate(`new Promise((resolve) => {
    const step = ${step};
    let last;
    let longest = 0;
    let frame = 0;
    const next = (now) => {
      if (last !== undefined) longest = Math.max(longest, now - last);
      last = now;
      if (frame === ${frames}) return resolve(longest);
      step(frame++);
      requestAnimationFrame(next);
    };
    setTimeout(() => requestAnimationFrame(next), 300);
  })`)) as number;
}

/** Prints how long a long list takes to show its first rows, against a list with 20 rows. */
export async function compareFirstRows(
  what: string,
  time: { few: () => Promise<number>; many: () => Promise<number> },
): Promise<void> {
  const best = { few: Infinity, many: Infinity };
  for (let round = 0; round < ROUNDS; round++) {
    best.few = Math.min(best.few, await time.few());
    best.many = Math.min(best.many, await time.many());
  }
  console.log(
    `first rows of ${what}: ${(best.many / best.few).toFixed(2)} times those of 20 ` +
      `(${best.many.toFixed(0)} ms, ${best.few.toFixed(0)} ms)`,
  );
}

/** Prints the longest frame of each step, such as scrolling. `prepare` runs before each round. */
export async function reportLongestFrames(
  page: Page,
  what: string,
  prepare: () => Promise<unknown>,
  steps: Readonly<Record<string, string>>,
): Promise<void> {
  for (const [doing, step] of Object.entries(steps)) {
    let shortest = Infinity;
    for (let round = 0; round < ROUNDS; round++) {
      await prepare();
      shortest = Math.min(shortest, await longestFrame(page, step));
    }
    console.log(`${doing} ${what}: longest frame ${shortest.toFixed(0)} ms`);
  }
}
