/*
 * Compares how fast the program's pages show with 500 instances and with 5, then measures
 * scrolling and pages with many mods, files and project versions. Two programs run side by side
 * against the same local services, with separate home folders that are filled before the programs
 * start. The two are timed in turn and the best rounds are compared, so a ratio near 1 means that
 * the number of instances hardly matters. The measurements of mods, files and versions use the
 * window with few instances, which keeps the two influences apart.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'puppeteer-core';
import type { InstanceRecord } from '../../bridge/records/instances.ts';
import { BUILTIN_INSTANCE_ICONS } from '../../renderer/base/icons/built-in-icons.ts';
import { Program } from '../../tests/app/program.ts';
import { startServices, type Services } from '../../tests/services/all.ts';
import { measureFiles, writeFiles } from './ui/files.ts';
import { measureDiscover, publishVersions } from './ui/discover.ts';
import { PAINTED, reportLongestFrames } from './ui/frames.ts';
import { measureMods, writeMods } from './ui/instance.ts';

const FEW = 5;
const MANY = 500;
const ROUNDS = 9;
/**
 * The source of a function, as text, because it runs in the page. One call scrolls by 80 pixels.
 */
const SCROLL = `() => { document.querySelector('.page-scroll').scrollTop += 80; }`;
/** How many mods one instance has, and how many files another one has. */
const MODS = 2000;
const FILES = 20_000;

/** How many versions one project has. */
const VERSIONS = 200;

/** Measures the pages with many instances, mods and files, against the same pages with few. */
export async function run(): Promise<void> {
  // Must come before the services start, as the added versions go into the catalogue that they
  // serve.
  publishVersions(VERSIONS);
  const services = await startServices();
  const folder = mkdtempSync(path.join(tmpdir(), 'bench-ui-'));
  writeMods(path.join(folder, String(FEW), 'data'), 'instance-0', 20);
  // These two instances are the "World 1" and "World 4" that are opened below, because names count
  // from 1. Both indexes divide by 3, which makes them Fabric instances.
  writeMods(path.join(folder, String(FEW), 'data'), 'instance-3', MODS);
  writeFiles(path.join(folder, String(FEW), 'data'), 'instance-0', FILES);
  const few = await openWith(services, folder, FEW);
  const many = await openWith(services, folder, MANY);
  try {
    await compare('window', few, many, timeOfWindow);
    await compare('library', few, many, timeOfLibrary);
    // Handed over as a function, so that the measurement can return to the top when it needs to.
    const toTop = () => many.page.evaluate(`document.querySelector('.page-scroll').scrollTop = 0`);
    await reportLongestFrames(many.page, `${MANY} instances`, toTop, { scrolling: SCROLL });
    await measureMods(few.page, { few: 'World 1', many: 'World 4', count: MODS });
    await measureFiles(few.page, 'World 1', FILES);
    await measureDiscover(few.page, VERSIONS);
  } finally {
    // Both programs quit before their home folders are deleted. The services go last, as the
    // programs may use them until then.
    await Promise.all([few.program.quit(), many.program.quit()]);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    await services.stop();
  }
}

interface Opened {
  program: Program;
  page: Page;
}

async function openWith(services: Services, folder: string, count: number): Promise<Opened> {
  const home = path.join(folder, String(count));
  // With few instances the folder may exist already from the mods and files, so recursive is
  // needed to keep this from throwing.
  mkdirSync(path.join(home, 'data'), { recursive: true });
  const instances = Array.from({ length: count }, (_, n) => instanceOf(n, home));
  // The list must be on disk before the program starts, because the instances aren't added through
  // the running program.
  writeFileSync(path.join(home, 'data', 'instances.json'), JSON.stringify({ instances }));

  const program = await Program.start(services, { home });
  const page = await program.window();
  // The account, the consent and the two flags below answer in advance what a new home folder
  // would be asked, so that the pages can be measured. The flags are kept in the page's local
  // storage and outlast the reloads.
  await program.api((api) => api.auth.loginOffline('Player'));
  await program.api((api) => api.settings.set({ analyticsConsentChosen: true }));
  await page.evaluate(`
    localStorage.setItem('hasFirstRunCompleted', 'true');
    localStorage.setItem('performanceModeSuggested', 'true');
  `);
  return { program, page };
}

/**
 * The record depends only on the index and the home folder, so runs are comparable. Minutes above
 * 59 carry over into hours: instance 499 was created at 08:19.
 */
function instanceOf(n: number, home: string): InstanceRecord {
  const id = `instance-${n}`;
  return {
    id,
    name: `World ${n + 1}`,
    type: 'custom',
    versionId: '1.20.4',
    gameType: n % 3 ? 'vanilla' : 'fabric',
    minecraftVersion: '1.20.4',
    directory: path.join(home, 'data', 'instances', id),
    createdAt: new Date(Date.UTC(2026, 0, 1, 0, n)).toISOString(),
    icon: BUILTIN_INSTANCE_ICONS[n % BUILTIN_INSTANCE_ICONS.length]!,
    playTime: n * 60,
    installComplete: true,
  };
}

/** The two windows take turns, so that other programs slow down both alike. */
async function compare(
  name: string,
  few: Opened,
  many: Opened,
  time: (page: Page) => Promise<number>,
): Promise<void> {
  const best = { few: Infinity, many: Infinity };
  for (let round = 0; round < ROUNDS; round++) {
    best.few = Math.min(best.few, await time(few.page));
    best.many = Math.min(best.many, await time(many.page));
  }
  console.log(
    `first paint of the ${name}, ${MANY} instances: ${(best.many / best.few).toFixed(2)} times ` +
      `that with ${FEW} (${best.many.toFixed(0)} ms, ${best.few.toFixed(0)} ms)`,
  );
}

/** Returns the time from a reload until the main layout shows, including the splash screen. */
async function timeOfWindow(page: Page): Promise<number> {
  // A reload starts the page's clock again at zero, so the time of the paint is already the time
  // since the reload.
  await page.reload();
  await page.waitForSelector('nav [data-index]');
  return (await page.evaluate(PAINTED)) as number;
}

async function timeOfLibrary(page: Page): Promise<number> {
  // Leaves the library first. Its cards must be gone and that state painted, or the loop below
  // would find the old cards and end at once.
  await press(page, 'Servers');
  await page.waitForFunction(`!document.querySelector('[data-card]')`);
  await page.evaluate(PAINTED);
  // The clock runs inside the page, so the messages between this process and the browser don't
  // count.
  return (await page.evaluate(`(async () => {
    const started = performance.now();
    document.querySelector('[aria-label="Library"]').click();
    while (!document.querySelector('[data-card]')) await ${PAINTED};
    return (await ${PAINTED}) - started;
  })()`)) as number;
}

async function press(page: Page, label: string): Promise<void> {
  // Clicks through the document, without moving a mouse. The label goes into the script unescaped,
  // so it can't contain quotes.
  await page.evaluate(`document.querySelector('[aria-label="${label}"]').click()`);
}
