import type { Page } from 'puppeteer-core';

/** Two frames later, what is in the document now has been painted. */
export const PAINTED = `new Promise((resolve) =>
  requestAnimationFrame(() => requestAnimationFrame(() => resolve(performance.now()))))`;

/**
 * How long the longest frame takes while a step is made in each of them. `step` is a function of
 * the page's own language and gets the number of its frame.
 */
export async function longestFrame(page: Page, step: string, frames = 120): Promise<number> {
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
