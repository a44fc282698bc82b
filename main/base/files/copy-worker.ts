import {
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readlinkSync,
  realpathSync,
  statSync,
  symlinkSync,
  type Stats,
} from 'node:fs';
import path from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { errorCode, errorMessage } from '../errors.ts';
import { makeWritable, setDate } from './copied-file.ts';
import type { CopyMessage, CopyWork } from './copy-trees.ts';
import { entriesAtOnce, type FolderEntry } from './folder-entries.ts';
import { findFreeName } from './free-name.ts';

// Runs in a thread of its own: thousands of small files are copied fastest with calls that block, and the
// program's other work must not wait for them.

const TELL_EVERY = 50;
const MAYBE = { throwIfNoEntry: false } as const;

type Kind = 'file' | 'folder' | 'link' | undefined;

const { trees, isMeasuring, leaveOut, followLinks, needsAll, isCancelled } = workerData as CopyWork;

/**
 * Real paths of the folder that receives the copy, and of the folders that the current file is in.
 * Following a link back to one of them would never end.
 */
let passed: string[] = [];
let count = 0;
let bytes = 0;

try {
  for (const [index, { source, destination, linkText }] of trees.entries()) {
    tell({ index });
    passed = [realpathSync(path.dirname(destination))];
    if (linkText !== undefined) makeLink(linkText, source, destination);
    else copy(source, destination, kindOf(lstatSync(source)), path.basename(source));
  }
  if (isMeasuring) tell({ size: { files: count, bytes } });
} catch (error) {
  tell({ failure: { message: errorMessage(error), code: errorCode(error) } });
}

function tell(message: CopyMessage): void {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread isn't a window
  parentPort!.postMessage(message);
}

function copy(source: string, destination: string, kind: Kind, name: string): void {
  if (Atomics.load(isCancelled, 0)) throw new Error('Cancelled');
  if (needsAll && hasDamagedName(source, name)) {
    throw new Error(`Rename this first, since its name is damaged: ${source}`);
  }
  if (kind === 'folder') copyFolder(source, destination);
  else if (kind === 'link' && followLinks) copyTarget(source, destination);
  else if (kind === 'link') makeLink(readlinkSync(source), source, destination);
  else if (kind !== 'file' || leaveOut?.test(name)) return;
  else if (isMeasuring) measureFile(source);
  else copyFile(source, destination);
}

/** Node.js puts "\ufffd" where a name isn't valid text, and finds nothing under the name that results. */
function hasDamagedName(place: string, name: string): boolean {
  return name.includes('\ufffd') && !lstatSync(place, MAYBE);
}

function copyFolder(source: string, destination: string): void {
  const real = realpathSync(source);
  if (passed.includes(real)) return;
  passed.push(real);
  const isNew = !isMeasuring && mkdirSync(destination, { recursive: true }) !== undefined;
  const entries = entriesAtOnce(source);
  for (const entry of entries.toSorted((a, b) => Number(makesWorld(a)) - Number(makesWorld(b)))) {
    const { name } = entry;
    const place = destination + path.sep + (isNew ? freeNameIn(destination, name) : name);
    copy(source + path.sep + name, place, kindOf(entry), name);
  }
  // Fails when the folder was deleted meanwhile: its copy isn't complete then.
  const status = statSync(source);
  if (isNew) setDate(destination, status);
  passed.pop();
}

/** Whether the game recognises a world by this file. It is copied last, when the rest is there. */
function makesWorld({ name }: FolderEntry): boolean {
  return name === 'level.dat' || name === 'level.dat_old';
}

/** Where the drive can't tell two names apart, such as "Home" and "home", the second one gets a number. */
function freeNameIn(folder: string, name: string): string {
  const { name: stem, ext } = path.parse(name);
  return findFreeName(folder, name, (copy) => `${stem} (${copy})${ext}`) ?? name;
}

function measureFile(file: string): void {
  bytes += statSync(file, MAYBE)?.size ?? 0;
  countOne();
}

function copyFile(source: string, destination: string): void {
  try {
    copyFileSync(source, destination, constants.COPYFILE_EXCL);
    const status = statSync(source);
    if (followLinks) makeWritable(destination, status);
    setDate(destination, status);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'EEXIST') return;
    // Skips a file that a running game has renamed. If the folder is missing, too, the drive may be
    // gone, so the copy fails. The folder is checked first: in the other order, the file would also
    // be skipped if the drive came back between the two checks.
    if (code === 'ENOENT' && existsSync(path.dirname(source)) && !existsSync(source)) return;
    throw error;
  }
  countOne();
}

/** Makes a link, or copies its target where no link can be made. */
function makeLink(text: string, target: string, destination: string): void {
  // Windows lets users make junctions, which lead to folders, but no other links. A missing
  // target is most likely a folder, too, on a drive that is away.
  if (process.platform !== 'win32' || !statSync(target, MAYBE)?.isFile()) {
    try {
      if (!isMeasuring) symlinkSync(text, destination, 'junction');
      countOne();
      return;
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return;
      // Drives that can't hold links give various errors, so the target is copied after any error.
    }
  }
  copyTarget(target, destination);
}

/** A link that leads nowhere has nothing to copy. */
function copyTarget(link: string, destination: string): void {
  const target = statSync(link, MAYBE);
  if (target) copy(link, destination, kindOf(target), path.basename(link));
}

function countOne(): void {
  if (++count % TELL_EVERY === 0) tell({ count });
}

/** Returns undefined for pipes and such, which have no content to copy. */
function kindOf(entry: FolderEntry | Stats): Kind {
  if (entry.isFile()) return 'file';
  if (entry.isDirectory()) return 'folder';
  return entry.isSymbolicLink() ? 'link' : undefined;
}
