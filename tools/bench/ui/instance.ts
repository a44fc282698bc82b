/*
 * Gives an instance any number of mods, as files and as the manifest that describes them, and
 * measures how the page copes with the list. `writeMods` has to run for both instances before
 * `measureMods`, which opens them by their cards in turn. It compares the time to the first rows,
 * then takes the longest frame while the long list is scrolled, searched and selected.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import type { ContentItem } from '../../../bridge/records/content.ts';
import { compareFirstRows, PAINTED, reportLongestFrames } from './frames.ts';

export function writeMods(dataFolder: string, instanceId: string, count: number): void {
  const mods = path.join(dataFolder, 'instances', instanceId, 'mods');
  const manifests = path.join(dataFolder, 'manifests', 'content');
  mkdirSync(mods, { recursive: true });
  mkdirSync(manifests, { recursive: true });
  const content = Array.from({ length: count }, (_, n) => modOf(n));
  // Each file holds just its own name, which is why `modOf` can give the name's length as the
  // size.
  for (const { filename } of content) writeFileSync(path.join(mods, filename), filename);
  const manifest = JSON.stringify({ schemaVersion: 1, content });
  writeFileSync(path.join(manifests, `${instanceId}.json`), manifest);
}

/**
 * Varies the mods by their number, so that the list has differing rows. Mod 0 is disabled, from
 * "curseforge" and for 1.12.2; mod 7 is disabled too, but from "modrinth" and for 1.20.4. Each
 * depends on the next, so the last names a project that isn't in the list.
 */
function modOf(n: number): ContentItem {
  const filename = `mod-${n}.jar`;
  const installedAt = new Date(Date.UTC(2026, 0, 1)).toISOString();
  return {
    filePath: `mods/${filename}`,
    filename,
    contentType: 'mod',
    name: `Lanterns ${n}`,
    description: 'Hang lanterns from chains, walls and trees, and light them all with one lever.',
    author: 'Marlowe',
    projectId: `project-${n}`,
    versionId: `version-${n}`,
    versionNumber: `1.${n}.0`,
    source: n % 2 ? 'modrinth' : 'curseforge',
    fileHash: { sha1: n.toString(16).padStart(40, '0') },
    size: filename.length,
    enabled: n % 7 > 0,
    origin: 'user',
    installedAt,
    updatedAt: installedAt,
    gameVersions: [n % 50 ? '1.20.4' : '1.12.2'],
    loaders: ['fabric'],
    releaseType: 'release',
    dependencies: [{ projectId: `project-${n + 1}`, type: 'required', installed: true }],
  };
}

/** Measures how fast the instance `many` shows its `count` mods, against the instance `few`. */
export async function measureMods(
  page: Page,
  { few, many, count }: { few: string; many: string; count: number },
): Promise<void> {
  const what = `${count} mods`;
  // The instance `few` should hold 20 mods, because the printed line compares with "those of 20".
  await compareFirstRows(what, {
    few: () => timeOfRows(page, few),
    many: () => timeOfRows(page, many),
  });
  // The search text grows by a letter every 10 frames, from empty at frame 0 to the whole
  // "lanterns 12" at frame 110. Selecting begins at frame 0, and "Select all" is clicked from
  // frame 10 on.
  await reportLongestFrames(page, what, () => timeOfRows(page, many), {
    'scrolling through': `() => { document.querySelector('.detail-scroll').scrollTop += 80; }`,
    'searching in': `(frame) => {
      if (frame % 10) return;
      const field = document.querySelector('#search-installed');
      field.value = 'lanterns 12'.slice(0, (frame / 10) % 12);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    }`,
    'selecting all of': `(frame) => {
      if (frame === 0) document.querySelector('[aria-label="Select items"]').click();
      else if (frame % 10 === 0) document.querySelector('[aria-label="Select all"]').click();
    }`,
  });
}

/** Returns the time from the click on the instance's card until its mods show. */
async function timeOfRows(page: Page, name: string): Promise<number> {
  // Goes back to the library first, since the card is only clicked there, and lets it be painted
  // so that its own work isn't measured.
  await page.evaluate(`document.querySelector('[aria-label="Library"]').click()`);
  await page.waitForSelector(`[data-card][aria-label="${name}"]`);
  await page.evaluate(PAINTED);
  // The first switch counts as the first row; two more frames make sure that it has been painted.
  return (await page.evaluate(`(async () => {
    const started = performance.now();
    document.querySelector('[data-card][aria-label="${name}"]').click();
    while (!document.querySelector('[role="switch"]')) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
    return (await ${PAINTED}) - started;
  })()`)) as number;
}
