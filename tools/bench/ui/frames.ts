import type { Page } from 'puppeteer-core';

const ROUNDS = 7;

/** Two frames later, what is in the document now has been painted. */
export const PAINTED = `new Promise((resolve) =>
  requestAnimationFrame(() => requestAnimationFrame(() => resolve(performance.now()))))`;

/**
 * How long the longest frame takes while a step is made in each of them. `step` is the text of a
 * function that runs in the page and gets the number of its frame.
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

/** Says how long the first rows of a long list take, against those of one with 20. */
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

/** Prints the longest frame of each kind of step. `prepare` shows the list anew. */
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
