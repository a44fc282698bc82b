import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { writeBytesAtomic, writeTextAtomic } from '../../base/files/atomic.ts';
import { entryExists } from '../../base/files/status.ts';
import {
  addWhenComplete,
  clearHiddenLeftovers,
  hideForDeletion,
  removeIfPossible,
} from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { quoteForSh } from '../../base/quote-for-sh.ts';
import { propertyList } from './property-list.ts';

const log = createLogger('Desktop');

const APP = 'Tarnwick.app';
const INFO = 'Contents/Info.plist';
const SCRIPT = 'Contents/MacOS/tarnwick';
const ICON = 'Contents/Resources/icon.icns';

/** Tells the launcher's own app from one that the player has made. */
const IDENTIFIER = 'app.tarnwick.starter';

export interface ProgramApp {
  /** The folder in which macOS looks for the user's apps. */
  folder: string;
  /** The file that starts the program. */
  starter: string;
  /** A PNG with 512 × 512 pixels. */
  iconFile: string;
  /** The processor of this Mac, as Node.js names it. */
  arch?: string;
}

/**
 * Keeps a small app that starts the program, so that Spotlight and the Dock know it. macOS remembers
 * what it first reads in an app. So the app appears whole, and later only its script changes. Where
 * macOS refuses that change, the app is made anew. If the player has given its name to something
 * else, that stays as it is.
 */
export async function keepProgramApp(options: ProgramApp): Promise<void> {
  const { folder, starter, iconFile, arch = process.arch } = options;
  const app = path.join(folder, APP);
  const info = describeApp(arch);
  const script = startScript(starter);
  const found = await readInfo(app);
  if (found === info && (await keepScript(path.join(app, SCRIPT), script))) return;
  if (found !== undefined && !found.includes(IDENTIFIER)) return;
  await mkdir(folder, { recursive: true });
  await clearHiddenLeftovers(folder);
  await addWhenComplete(
    folder,
    () => APP,
    async (place) => {
      writeTextAtomic(path.join(place, INFO), info);
      writeBytesAtomic(path.join(place, ICON), icnsFromPng(await readFile(iconFile)));
      writeTextAtomic(path.join(place, SCRIPT), script, { mode: 0o755 });
      // The old app is from another version, came from a Mac with the other kind of processor, or
      // can't be changed. In that case, macOS may also refuse to delete what is in it.
      if (found !== undefined) await removeIfPossible(await hideForDeletion(app));
    },
  );
}

/** Returns undefined if nothing has the app's name. Fails if something has it that is no app. */
async function readInfo(app: string): Promise<string | undefined> {
  return (await entryExists(app)) ? readFile(path.join(app, INFO), 'utf8') : undefined;
}

/** Returns whether the file now holds the script. macOS may refuse changes inside an app that has run. */
async function keepScript(file: string, script: string): Promise<boolean> {
  const old = await readFile(file, 'utf8').catch(() => undefined);
  if (old === script) return true;
  try {
    writeTextAtomic(file, script, { mode: 0o755 });
    return true;
  } catch (error) {
    log.info('The app’s script can not be changed:', errorMessage(error));
    return false;
  }
}

function describeApp(arch: string): string {
  return propertyList({
    CFBundleIdentifier: IDENTIFIER,
    CFBundleName: 'Tarnwick',
    CFBundlePackageType: 'APPL',
    CFBundleExecutable: path.basename(SCRIPT),
    CFBundleIconFile: path.basename(ICON),
    // The windows are the browser's, and so is their icon in the Dock.
    LSUIElement: true,
    // What the game asks for is asked in this app's name.
    NSMicrophoneUsageDescription: 'Mods for voice chat in Minecraft need it.',
    NSLocalNetworkUsageDescription: 'Minecraft needs this to join games in your network.',
    // Without this, macOS would take the script for an Intel program, and ask for Rosetta.
    ...(arch === 'arm64' && { LSArchitecturePriority: [arch] }),
  });
}

/**
 * Returns the app's script, for the old Bash that macOS has. It ends at once: while it runs, macOS
 * doesn't start the app again, and a second start is what brings back a hidden window. With its end,
 * macOS also ends its group of processes. "set -m" gives the program a group of its own.
 *
 * In folders such as Documents, macOS may refuse a script that runs on without its app. Terminal can
 * ask the player, so the program then starts there, as by a double click on the file.
 */
function startScript(starter: string): string {
  const lost = `Tarnwick is no longer in ${path.dirname(starter)}: if you have moved it, start the file tarnwick once in its new folder.`;
  return `#!/bin/bash
starter=${quoteForSh(starter)}
if [ -f "$starter" ]; then
  set -m
  (head -n 1 "$starter" && exec sh "$starter"; open -a Terminal "$starter") </dev/null >/dev/null 2>&1 &
else
  osascript -e 'on run argv' -e 'display alert "Tarnwick" message (item 1 of argv)' -e 'end run' ${quoteForSh(lost)}
fi
`;
}

/** An ICNS file may hold a PNG as it is. */
function icnsFromPng(png: Buffer): Buffer {
  return icnsPart('icns', icnsPart('ic09', png));
}

function icnsPart(type: string, content: Buffer): Buffer {
  const size = Buffer.alloc(4);
  size.writeUInt32BE(type.length + size.length + content.length);
  return Buffer.concat([Buffer.from(type), size, content]);
}
