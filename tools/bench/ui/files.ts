/*
 * Fills an instance with two folders, one of 20 files and one of many, and measures in the running
 * page what the long one costs. `writeFiles` has to put the folders on disk before `measureFiles`
 * runs, which opens the file list once and then goes in and out of the folders by clicks. The code
 * for the page is passed as text, so it sees the page's document and the values written into that
 * text, but no variables from here.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import { compareFirstRows, PAINTED, reportLongestFrames } from './frames.ts';

/** Puts a folder "few" with 20 files and one "many" with `count` into an instance. */
export function writeFiles(dataFolder: string, instanceId: string, count: number): void {
  for (const [name, length] of Object.entries({ few: 20, many: count })) {
    const folder = path.join(dataFolder, 'instances', instanceId, name);
    mkdirSync(folder, { recursive: true });
    for (let n = 0; n < length; n++) writeFileSync(path.join(folder, `file-${n}.log`), String(n));
  }
}

/** Measures how fast a folder with many files opens, against one with few. */
export async function measureFiles(page: Page, instance: string, count: number): Promise<void> {
  // The rounds below look for rows in the open file list; without it, `timeOfFolder` would wait
  // without end.
  await openFilesOf(page, instance);
  const what = `${count} files`;
  await compareFirstRows(what, {
    few: () => timeOfFolder(page, 'few'),
    many: () => timeOfFolder(page, 'many'),
  });
  // Opening the folder anew before each round gives each a fresh list. The filter grows by a
  // letter every 10 frames: empty at frame 0, "file-123" at frame 80, empty again at frame 90.
  await reportLongestFrames(page, what, () => timeOfFolder(page, 'many'), {
    'scrolling through': `() => { document.querySelector('.detail-scroll').scrollTop += 80; }`,
    filtering: `(frame) => {
      if (frame % 10) return;
      const field = document.querySelector('#filter-files');
      field.value = 'file-123'.slice(0, (frame / 10) % 9);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    }`,
    sorting: `(frame) => {
      if (frame % 20) return;
      const heads = document.querySelectorAll('.detail-scroll [aria-pressed]');
      heads[(frame / 20) % heads.length].click();
    }`,
  });
}

async function openFilesOf(page: Page, instance: string): Promise<void> {
  await page.evaluate(`document.querySelector('[aria-label="Library"]').click()`);
  await page.locator(`[data-card][aria-label="${instance}"]`).click();
  await page.locator('::-p-aria([name="Files"][role="button"])').click();
}

/** Returns the time from the click on a folder of the instance until its files show. */
async function timeOfFolder(page: Page, name: string): Promise<number> {
  // The first enabled button of the path leads out of the folder that an earlier round opened. The
  // clock starts after that has been painted, and runs inside the page, so the way between Node.js
  // and the browser isn't counted.
  return (await page.evaluate(`(async () => {
    const row = (text) => [...document.querySelectorAll('.detail-scroll button:has(use)')]
      .find((button) => button.textContent.trim().startsWith(text));
    document.querySelector('.detail-scroll nav button:enabled')?.click();
    while (!row('${name}')) await ${PAINTED};
    await ${PAINTED};
    const started = performance.now();
    row('${name}').click();
    while (!row('file-')) await new Promise((resolve) => requestAnimationFrame(resolve));
    return (await ${PAINTED}) - started;
  })()`)) as number;
}
