/*
 * Times the start of the built program until its first page is painted, against a bare browser
 * that opens a nearly empty page, and then prints the memory of the idle back end. Both starts
 * take the wall clock before the process begins and subtract it from the paint time that the page
 * reports, so the figures cover the process, the connection and the rendering. Home folder and
 * browser profile are reused between rounds, which makes all rounds but the uncounted first one
 * warm starts. The programs run one after the other, and a start returns only once its process has
 * been asked to quit and waited for.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowsers } from '../../main/platform/browser/find.ts';
import { BrowserProcess } from '../../main/platform/browser/process.ts';
import { Program } from '../../tests/app/program.ts';
import { startServices, type Services } from '../../tests/services/all.ts';

const ROUNDS = 9;
/** After this time, all work that the start has begun is done. */
const IDLE_AFTER_MS = 10_000;

/** The built program, which `npm start` runs too. */
const BUILT: [string, string] = [
  process.execPath,
  path.join(import.meta.dirname, '../../dist/main/entry.js'),
];

/**
 * The full stop after the title is the page's content. Without some text there would be no
 * contentful paint, and the measurement would wait forever.
 */
const EMPTY_PAGE = 'data:text/html,<title>Empty</title>.';

/** The time when the page first showed something, in milliseconds since 1970. */
const FIRST_PAINT = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    const paint = list.getEntriesByName('first-contentful-paint')[0];
    if (paint) resolve(performance.timeOrigin + paint.startTime);
  }).observe({ type: 'paint', buffered: true });
})`;

/** Measures the time until the first page is painted, against a browser with an empty page. */
export async function run(): Promise<void> {
  const services = await startServices();
  const folder = mkdtempSync(path.join(tmpdir(), 'bench-start-'));
  const home = mkdtempSync(path.join(folder, 'home-'));
  try {
    const best = { program: Infinity, browser: Infinity };
    // The first round only fills the caches. Both take turns, so that other programs slow them down alike.
    for (let round = 0; round <= ROUNDS; round++) {
      const program = await startProgram(services, home);
      const browser = await startBrowser(path.join(folder, 'profile'));
      if (round === 0) continue;
      best.program = Math.min(best.program, program);
      best.browser = Math.min(best.browser, browser);
    }
    console.log(
      `start: ${(best.program / best.browser).toFixed(2)} times the browser with an empty page ` +
        `(${best.program.toFixed(0)} ms, ${best.browser.toFixed(0)} ms)`,
    );
    await tellMemory(services, home);
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    await services.stop();
  }
}

async function startProgram(services: Services, home: string): Promise<number> {
  const started = Date.now();
  const program = await Program.start(services, { home, command: BUILT });
  const page = await program.window();
  // The paint may be over before this script runs. The observer asks for buffered entries, so it
  // still receives it.
  const painted = (await page.evaluate(FIRST_PAINT)) as number;
  await program.quit();
  return painted - started;
}

async function startBrowser(profileDir: string): Promise<number> {
  // The two promises turn browser events into steps that can be awaited. They exist before the
  // browser starts, so an early event finds them.
  const opened = Promise.withResolvers<string>();
  const loaded = Promise.withResolvers<void>();
  const started = Date.now();
  const browser = new BrowserProcess({
    file: findBrowsers()[0]!,
    profileDir,
    isHeadless: true,
    hasHardwareAcceleration: true,
    debuggingPort: undefined,
    address: EMPTY_PAGE,
    onEvent: ({ method, params }) => {
      if (method === 'Target.attachedToTarget') opened.resolve(params.sessionId as string);
      if (method === 'Page.loadEventFired') loaded.resolve();
    },
  });
  const { connection } = browser;
  // Pages are attached as they appear and held until they are told to run. This leaves time to
  // switch on the page events, so the load event below can't be missed.
  await connection.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  });
  const session = await opened.promise;
  await connection.send('Page.enable', {}, session);
  // Must come after Page.enable: from here the page runs on and may finish loading at once.
  await connection.send('Runtime.runIfWaitingForDebugger', {}, session);
  await loaded.promise;
  const { result } = await connection.send<{ result: { value: number } }>(
    'Runtime.evaluate',
    { expression: FIRST_PAINT, awaitPromise: true, returnByValue: true },
    session,
  );
  // The answer isn't awaited, since the browser may close the connection before it sends one, and
  // the rejection is dropped for that reason. Waiting for the end of the process frees the profile
  // for the next round.
  connection.send('Browser.close').catch(() => undefined);
  await browser.ended;
  return result.value - started;
}

/** Prints the memory of the back end alone: the browser has processes of its own. */
async function tellMemory(services: Services, home: string): Promise<void> {
  // Windows has no ps command.
  if (process.platform === 'win32') return;
  const program = await Program.start(services, { home, command: BUILT });
  await program.window();
  await sleep(IDLE_AFTER_MS);
  // The equals sign after rss leaves out the heading, so the output is a bare number of kilobytes.
  // Number ignores the spaces and line break around it: 204800 becomes 200 MB.
  const kilobytes = execFileSync('ps', ['-o', 'rss=', '-p', String(program.process.pid)]);
  await program.quit();
  console.log(`memory of the idle back end: ${(Number(kilobytes) / 1024).toFixed(0)} MB`);
}
