import { existsSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { gameDirs } from '../../gamefiles/game-dirs.ts';

/** What a file in a version's folder says of a step that is done once. */
interface InstallMark {
  ranAt: string;
  /** Libraries that the step made, below their folder. Absent in older marks. */
  made?: string[];
}

/** Whether the step was done, and all that it made is still there. */
export async function isStepDone(markFile: string): Promise<boolean> {
  const mark = await readMark(markFile);
  return mark !== undefined && madeFiles(mark).every((file) => existsSync(file));
}

export function markStepDone(markFile: string, made: string[], details: object): void {
  const mark: InstallMark = { ranAt: new Date().toISOString(), ...details, made };
  writeJsonAtomic(markFile, mark);
}

/**
 * Does a step, perhaps anew. What it made before is put aside and comes back when the work fails:
 * other instances may play with it.
 */
export async function redoStep(markFile: string, work: () => Promise<void>): Promise<void> {
  const mark = await readMark(markFile);
  const before = mark ? madeFiles(mark).filter((file) => existsSync(file)) : [];
  const aside: string[] = [];
  try {
    for (const file of before) {
      await rename(file, asideOf(file));
      aside.push(file);
    }
    await work();
  } catch (error) {
    for (const file of aside) await renameReplacing(asideOf(file), file);
    throw error;
  }
  for (const file of aside) await rm(asideOf(file), { force: true });
}

function asideOf(file: string): string {
  return `${file}.old`;
}

async function readMark(file: string): Promise<InstallMark | undefined> {
  try {
    return JSON.parse(await readFile(file, 'utf8')) as InstallMark;
  } catch {
    // The step was never done, or there is no telling.
    return undefined;
  }
}

function madeFiles({ made = [] }: InstallMark): string[] {
  return made.map((file) => safeJoinInside(gameDirs().librariesDir, file));
}
