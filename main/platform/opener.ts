import { spawn, type SpawnOptions } from 'node:child_process';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { platformInfo } from '../core/platform-info.ts';
import type { DBus } from './linux/dbus.ts';

/** A program that runs so long has found what it was to open. */
const SETTLED_MS = 2000;

/** Opens an address or a path with the program that the system has for it. */
export async function openWithSystem(target: string): Promise<void> {
  if (platformInfo.isMacOS) await run('open', [target]);
  else if (platformInfo.isLinux) await run('xdg-open', [target]);
  // This one takes the target as it is; the shell's "start" would interpret it.
  else await run('rundll32.exe', ['url.dll,FileProtocolHandler', target]);
}

/** Opens the folder that holds a file, with the file selected where the system can do that. */
export async function showInFolder(file: string, bus: DBus | undefined): Promise<void> {
  if (platformInfo.isMacOS) {
    await run('open', ['-R', file]);
    return;
  }
  if (platformInfo.isWindows) {
    // The explorer reads its line itself, and no path holds a quotation mark there. Its exit code
    // says nothing.
    spawn('explorer.exe', [`/select,"${file}"`], { ...DETACHED, windowsVerbatimArguments: true });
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
    // Not every file manager can select.
    await openWithSystem(path.dirname(file));
  }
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
  await Promise.race([failed, sleep(SETTLED_MS, undefined, { ref: false })]);
}
