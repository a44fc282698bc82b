/*
 * Measures how long search results take from the arrival of the answer to the paint, and how
 * smoothly a project with many versions scrolls. As a baseline, the markup of the same list is
 * inserted as finished HTML, so the difference is the cost of building it in the program. The
 * catalogue must be extended before the services start, and the measurement leaves the window on
 * the project's page.
 */
import type { Page } from 'puppeteer-core';
import { MODS } from '../../../tests/services/catalogue/mods.ts';
import { PAINTED, reportLongestFrames } from './frames.ts';

const ROUNDS = 15;
const FRAME_MS = 16;
const PROJECT = 'Railwright';

/** Gives the project `count` versions. To be called before the services start. */
export function publishVersions(count: number): void {
  const { versions } = MODS.find(({ name }) => name === PROJECT)!;
  // The added versions are shallow copies of the first one and differ from it only in their
  // number.
  const published = versions[0]!;
  // Counts on from the present length: with 3 versions and a count of 200, it adds 0.3 to 0.199.
  // If there are enough already, it adds nothing.
  for (let n = versions.length; n < count; n++) versions.push({ ...published, number: `0.${n}` });
}

/** Measures how fast search results show, against plain HTML, and how a project's page scrolls. */
export async function measureDiscover(page: Page, versionCount: number): Promise<void> {
  await press(page, 'Content Hub');
  await press(page, 'Mod');
  // Waits for the first results, since the timing below needs a list and its page buttons.
  await page.locator(`[data-card][aria-label="${PROJECT}"]`).wait();

  const best = { results: Infinity, markup: Infinity };
  for (let round = 0; round < ROUNDS; round++) {
    best.results = Math.min(best.results, await timeOfResults(page));
    best.markup = Math.min(best.markup, await timeOfMarkup(page));
  }
  // With 80 ms for the results and 48 ms for the markup, this is 2.0 frames. It turns negative if
  // the results were faster.
  const more = (best.results - best.markup) / FRAME_MS;
  console.log(
    `search results, from the answer to the paint: ${more.toFixed(1)} frames more than their ` +
      `plain markup (${best.results.toFixed(0)} ms, ${best.markup.toFixed(0)} ms)`,
  );

  // Each round switches between pages 1 and 2, so an odd number of rounds that began on page 1
  // ends on page 2. The project was found on the first page, so go back there before clicking it.
  await press(page, '1');
  await page.locator(`[data-card][aria-label="${PROJECT}"]`).click();
  const scrolls = `() => { document.querySelector('.page-scroll').scrollTop += 40; }`;
  for (const tab of ['Overview', 'Versions']) {
    await press(page, tab);
    const toTop = () => page.evaluate(`document.querySelector('.page-scroll').scrollTop = 0`);
    await reportLongestFrames(page, `a project with ${versionCount} versions`, toTop, {
      [`scrolling the ${tab.toLowerCase()} of`]: scrolls,
    });
  }
}

async function press(page: Page, name: string): Promise<void> {
  await page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
}

/** Switches between two full pages of results. Returns the time from the answer until they show. */
async function timeOfResults(page: Page): Promise<number> {
  // Wraps the search function of the page for one call to note when the answer arrives, and puts
  // the old one back afterwards. It then clicks whichever of the buttons 1 and 2 isn't the current
  // page, so repeated calls alternate. The network time before the answer is left out.
  return (await page.evaluate(`(async () => {
    const { modrinth } = window.api.content;
    const { search } = modrinth;
    let answeredAt;
    modrinth.search = async (query) => {
      const answer = await search(query);
      answeredAt = performance.now();
      return answer;
    };
    const numbers = [...document.querySelectorAll('main button')];
    numbers.find((button) => /^[12]$/.test(button.textContent.trim()) && !button.ariaCurrent).click();
    while (!answeredAt || !document.querySelector('[data-card]')) {
      await new Promise((resolve) => setTimeout(resolve));
    }
    modrinth.search = search;
    return (await ${PAINTED}) - answeredAt;
  })()`)) as number;
}

/** Returns how long the list of results takes to show when it is inserted as finished markup. */
async function timeOfMarkup(page: Page): Promise<number> {
  // The pause lets work from the last switch settle. The markup is read before the list is hidden,
  // and the hidden state is painted before the clock starts, so only the insertion is timed.
  // Removing the copy and showing the list again gives the next round the same page as before.
  return (await page.evaluate(`(async () => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    const list = document.querySelector('[data-card]').closest('ul');
    const markup = list.outerHTML;
    const plain = document.createElement('div');
    list.before(plain);
    list.style.display = 'none';
    await ${PAINTED};
    const started = performance.now();
    plain.innerHTML = markup.replace('display: none', '');
    const time = (await ${PAINTED}) - started;
    plain.remove();
    list.style.display = '';
    return time;
  })()`)) as number;
}
