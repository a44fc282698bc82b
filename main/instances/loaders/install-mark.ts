import { existsSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { flushFile } from '../../base/files/flush.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';

/** The content of a file in a version's folder that marks a step of its installation as done. */
interface InstallMark {
  ranAt: string;
  /** Libraries that the step made, as paths in the libraries folder. Absent in older marks. */
  made?: string[];
  /** The SHA-1 digest of the installer that did the step. Only OptiFine's marks have it. */
  installer?: string;
}

/** Files that are being made again, each with a promise that resolves when their step has ended. */
const underWay = new Map<string, Promise<void>>();

/** Whether the step was done, by this installer if one is given, and all that it made is still there. */
export async function isStepDone(markFile: string, installer?: string): Promise<boolean> {
  const mark = await readMark(markFile);
  if (!mark || mark.installer !== installer) return false;
  const { made } = mark;
  // Restores the old files if the launcher was closed in the middle of redoing the step.
  await bringBack(made.filter((file) => !underWay.has(file)));
  return made.every((file) => existsSync(file) || isComingBack(file));
}

/** Whether a missing file is being made again. If that fails, the old file is put back. */
export function isComingBack(file: string): boolean {
  return underWay.has(file) && existsSync(asideOf(file));
}

/** Resolves when no step of an installation is replacing any of these files. */
export async function untilMade(files: readonly string[]): Promise<void> {
  await Promise.all(files.map((file) => underWay.get(file)));
}

/** Returns the files that a step has made; undefined if it was never done or the mark is broken. */
export async function readMade(markFile: string): Promise<string[] | undefined> {
  return (await readMark(markFile))?.made;
}

async function readMark(markFile: string) {
  try {
    const { made = [], installer } = JSON.parse(await readFile(markFile, 'utf8')) as InstallMark;
    return { made: made.map((file) => safeJoinInside(LIBRARIES_DIR, file)), installer };
  } catch {
    return undefined;
  }
}

export async function markStepDone(
  markFile: string,
  made: string[],
  details: object,
): Promise<void> {
  // After a power cut, the mark must not stand for files that were in memory alone.
  for (const file of made) await flushFile(safeJoinInside(LIBRARIES_DIR, file));
  const mark: InstallMark = { ranAt: new Date().toISOString(), ...details, made };
  writeJsonAtomic(markFile, mark);
}

/**
 * Does `work`, a step of an installation. The files that this step made earlier, except `kept`, are
 * put aside. If `work` fails, they come back, since other instances may need them.
 */
export async function redoStep(
  markFile: string,
  kept: ReadonlySet<string>,
  work: () => Promise<void>,
): Promise<void> {
  const before = ((await readMade(markFile)) ?? []).filter((file) => !kept.has(file));
  await bringBack(before);
  const { promise, resolve } = Promise.withResolvers<void>();
  for (const file of before) underWay.set(file, promise);
  try {
    for (const file of before) if (existsSync(file)) await rename(file, asideOf(file));
    await work();
    for (const file of before) await rm(asideOf(file), { force: true });
  } catch (error) {
    await bringBack(before);
    throw error;
  } finally {
    for (const file of before) underWay.delete(file);
    // Clears the cache before `resolve`: launches that wait for these files check them next.
    getGames().invalidateVerificationCache();
    resolve();
  }
}

async function bringBack(files: string[]): Promise<void> {
  for (const file of files) {
    if (existsSync(asideOf(file))) await renameReplacing(asideOf(file), file);
  }
}

function asideOf(file: string): string {
  return `${file}.old`;
}
