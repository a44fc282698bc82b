import { spawn, type SpawnOptions } from 'node:child_process';
import { access } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { within } from '../base/clock.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { windowsProgram } from '../base/windows-program.ts';
import type { DBus } from './linux/dbus.ts';
import { tryLoad } from './win32/try-load.ts';

const log = createLogger('Desktop/Shell');

/** A program that still runs after this time counts as successful: it has opened its target. */
const SETTLED_MS = 2000;

/** Lets another program come to the front. Otherwise Windows may keep it behind other windows. */
export async function letNextComeToFront(): Promise<void> {
  if (!platformInfo.isWindows) return;
  (await tryLoad(import('./win32/foreground.ts')))?.letOthersComeToFront();
}

/** Opens a web address in the player's browser. */
export async function openAddress(address: string): Promise<void> {
  // A Mac takes an address with a blank for the name of a file.
  const { href } = new URL(address);
  if (!platformInfo.isWindows) return openWithSystem(href);
  await letNextComeToFront();
  // `rundll32.exe` takes the address as it is; the shell's "start" would interpret it.
  return run(windowsProgram('rundll32.exe'), ['url.dll,FileProtocolHandler', href]);
}

/** Opens a file or a folder with the program that the system has for it. */
export async function openPath(target: string): Promise<void> {
  if (!platformInfo.isWindows) return openWithSystem(target);
  // If the target doesn't exist, the explorer would show some other folder.
  await access(target);
  await runExplorer(`"${target}"`);
}

/** Opens the folder that holds a file, with the file selected where the system can do that. */
export async function showInFolder(file: string, bus: DBus | undefined): Promise<void> {
  if (platformInfo.isMacOS) {
    await run('open', ['-R', file]);
    return;
  }
  if (platformInfo.isWindows) {
    await runExplorer(`/select,"${file}"`);
    return;
  }
  try {
    if (!bus) throw new Error('This session has no message bus');
    await bus.call({
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      args: [[pathToFileURL(file).href], ''],
    });
  } catch {
    // Not every file manager can select a file.
    await openWithSystem(path.dirname(file));
  }
}

function openWithSystem(target: string): Promise<void> {
  return run(platformInfo.isMacOS ? 'open' : 'xdg-open', [target]);
}

/** The explorer's exit code means nothing. `line` isn't escaped: Windows paths have no quotes. */
async function runExplorer(line: string): Promise<void> {
  await letNextComeToFront();
  const options = { ...DETACHED, windowsVerbatimArguments: true };
  const explorer = spawn(windowsProgram('explorer.exe'), [line], options);
  explorer.on('error', (error) =>
    log.warn(`The explorer could not be started for ${line}:`, error),
  );
}

const DETACHED: SpawnOptions = { detached: true, stdio: 'ignore' };

async function run(command: string, args: string[]): Promise<void> {
  const child = spawn(command, args, DETACHED);
  child.unref();
  const failed = new Promise<void>((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${command} could not open ${args.at(-1)}`));
    });
  });
  await within(SETTLED_MS, failed);
}
