import {
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import path from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';

// Runs beside the program: thousands of small files are copied fastest one after the other, and
// everybody else would have to wait for that. JavaScript, because it need not wait for a compiler.

const { trees, leaveOut, followLinks, isCancelled } = workerData;

/** Real paths of folders to which a link must not lead back. */
let passed = [];

try {
  for (const [index, { source, destination }] of trees.entries()) {
    tell({ index });
    passed = [realpathSync(path.dirname(destination))];
    copy(source, destination, kindOf(lstatSync(source)), path.basename(source));
  }
} catch (error) {
  const { message, code } = error;
  tell({ failure: { message, code } });
}

function tell(message) {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread isn't a window
  parentPort.postMessage(message);
}

function copy(source, destination, kind, name) {
  if (Atomics.load(isCancelled, 0)) throw new Error('Cancelled');
  if (kind === 'folder') copyFolder(source, destination);
  else if (kind === 'link') copyLink(source, destination, name);
  else if (kind === 'file' && !leaveOut.includes(name.toLowerCase())) {
    keepExisting(() => copyFileSync(source, destination, constants.COPYFILE_EXCL), source);
  }
}

function copyFolder(source, destination) {
  if (followLinks) {
    const real = realpathSync(source);
    if (passed.includes(real)) return;
    passed.push(real);
  }
  mkdirSync(destination, { recursive: true });
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const { name } = entry;
    copy(source + path.sep + name, destination + path.sep + name, kindOf(entry), name);
  }
  if (followLinks) passed.pop();
}

function copyLink(source, destination, name) {
  const target = statSync(source, { throwIfNoEntry: false });
  // Windows lets users make junctions, which lead to folders, but no other links.
  const isKept = process.platform !== 'win32' || target?.isDirectory();
  if (followLinks || !isKept) {
    if (target) copy(source, destination, kindOf(target), name);
    return;
  }
  keepExisting(() => symlinkSync(readlinkSync(source), destination, 'junction'), source);
}

function keepExisting(write, source) {
  try {
    write();
  } catch (error) {
    if (error.code === 'EEXIST') return;
    // A game that runs there renames its files at any time.
    if (error.code === 'ENOENT' && !existsSync(source)) return;
    throw error;
  }
}

/** Nothing for pipes and such, which have no content to copy. */
function kindOf(entry) {
  if (entry.isFile()) return 'file';
  if (entry.isDirectory()) return 'folder';
  return entry.isSymbolicLink() ? 'link' : undefined;
}
