import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { errorMessage, StartError } from './base/errors.ts';
import { checkWritable } from './base/files/check-writable.ts';
import { getDiskSpace } from './base/files/disk-space.ts';
import { openLog } from './base/log.ts';
import { platformInfo } from './base/platform-info.ts';
import { checkStartFiles } from './base/start-files.ts';
import { HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT } from './core/command-line.ts';
import { secureDnsResolvers } from './core/endpoints.ts';
import {
  APP_ICON_FILE,
  LOG_FILE,
  PAGES_DIR,
  PROGRAM_DIR,
  USER_DATA_DIR,
  WINDOW_PROFILE_DIR,
} from './core/paths.ts';
import { appSettings } from './core/settings.ts';
import { appDataDir } from './core/user-data-dir.js';
import { failStart, runSteps, type Step } from './core/steps.ts';
import { VERSION } from './core/version.ts';
import { getPlatform, setPlatform } from './platform/current.ts';
import { createDesktopPlatform } from './platform/desktop.ts';
import { Installation } from './platform/installation.ts';
import type { OnSecondCopy } from './platform/platform.ts';

const TEMPORARY_BYTES = 1024 ** 2;

/**
 * Runs the first steps of the start, before any window can exist. The last step starts the browser
 * that draws the windows, and the rest of the program loads meanwhile. This module imports little,
 * so that the browser starts early.
 */
export async function openDesktop(args: string[], onSecondCopy: OnSecondCopy): Promise<void> {
  openLog(LOG_FILE);
  const steps: Step[] = [
    // This step comes first: if a later one fails, the search for an update needs the platform.
    { name: 'desktop', run: choosePlatform },
    { name: 'folder of the launcher', run: checkUserDataDir },
    { name: 'temporary files', run: findTemporaryRoom },
    { name: 'files read while loading', run: checkStartFiles },
    { name: 'single copy', run: () => takeLock(args, onSecondCopy) },
    { name: 'note of the running version', run: () => Installation.of(PROGRAM_DIR)?.noteRun() },
    { name: 'hardware acceleration', run: applyHardwareAcceleration },
    { name: 'secure DNS of the windows', run: applySecureDns },
    { name: 'browser', run: () => getPlatform().app.ready({ showsWindow: isInFront(args) }) },
  ];
  try {
    await runSteps(steps, args);
  } catch (error) {
    await failStart(error, async () => (await import('./start.ts')).installUpdate());
  }
}

/** Whether the player expects a window. Only then may it open early, while the program loads. */
function isInFront(args: string[]): boolean {
  return !args.includes(HIDDEN_ARGUMENT) && !args.includes(UNWATCHED_ARGUMENT);
}

function checkUserDataDir(): void {
  try {
    mkdirSync(USER_DATA_DIR, { recursive: true });
    checkWritable(USER_DATA_DIR);
  } catch (error) {
    throw new StartError(`The folder ${USER_DATA_DIR} can't be written: ${errorMessage(error)}`);
  }
}

/** The browser needs room for temporary files to start. On a full disk, they go into memory. */
async function findTemporaryRoom(): Promise<void> {
  const { XDG_RUNTIME_DIR: memory } = process.env;
  if (!platformInfo.isLinux || !memory) return;
  const { totalBytes, freeBytes } = await getDiskSpace(tmpdir());
  if (totalBytes > 0 && freeBytes < TEMPORARY_BYTES) process.env.TMPDIR = memory;
}

function choosePlatform(): void {
  setPlatform(
    createDesktopPlatform({
      userDataDir: USER_DATA_DIR,
      profileDir: WINDOW_PROFILE_DIR,
      pagesDir: PAGES_DIR,
      installation: Installation.of(PROGRAM_DIR),
      iconFile: APP_ICON_FILE,
      // With `TARNWICK_HOME` set, the program leaves nothing elsewhere, such as a desktop entry.
      dataHome: process.env.TARNWICK_HOME ? undefined : appDataDir(),
    }),
  );
}

/**
 * If another copy runs already, it acts on the arguments of this one, or ends if this one is newer.
 * The version must always stay the first argument: copies of all versions read it.
 */
async function takeLock(args: string[], onSecondCopy: OnSecondCopy): Promise<void> {
  const isFirst = await getPlatform().app.takeLock([VERSION, ...args], onSecondCopy);
  if (!isFirst) process.exit(0);
}

function applyHardwareAcceleration(): void {
  if (!appSettings.hardwareAcceleration) getPlatform().windows.disableHardwareAcceleration();
}

function applySecureDns(): void {
  if (appSettings.secureDns) getPlatform().windows.setSecureDns(secureDnsResolvers());
}
