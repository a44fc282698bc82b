/*
 * Lists, switches and deletes the jar files in an instance's mods folder. Whether a mod is on is
 * stored in its file name alone, so switching is a rename and the list is read from the disk each
 * time. File names from a page go through `resolveBelow` before a file is touched. Failures are
 * logged and come back as false or an empty list.
 */
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ModFileEntry } from '../../../bridge/records/instance-files.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff, pathWhen, switchedPath } from '../../../bridge/switched-off.ts';
import { errorCode } from '../../base/errors.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { modsDir } from '../records/instance-folders.ts';
import { resolveBelow } from './instance-path.ts';

const log = createLogger('Instances/Mods');

/** Lists the jar files in the mods folder, including those that the manifest doesn't know. */
export async function listModFiles(instance: InstanceRecord): Promise<ModFileEntry[]> {
  const folder = modsDir(instance);
  try {
    // `pathWhen(true, …)` gives the name that the file has when switched on, so 'b.jar.disabled'
    // passes as 'b.jar'.
    const names = (await readdir(folder)).filter((name) => pathWhen(true, name).endsWith('.jar'));
    const mods = await Promise.all(names.map((name) => describeMod(folder, name)));
    return mods.sort((a, b) => a.name.localeCompare(b.name));
  } catch (error) {
    // An instance without a mods folder simply has no mods, which is no error.
    if (errorCode(error) !== 'ENOENT') log.error('Failed to list mods:', error);
    return [];
  }
}

/** Switches a mod on or off by renaming its file. Returns whether that worked. */
export async function toggleModFile(instance: InstanceRecord, filename: string): Promise<boolean> {
  // Null for a path out of the folder and for an empty name, which would mean the mods folder
  // itself.
  const file = resolveBelow(modsDir(instance), filename);
  if (!file) return false;
  const target = switchedPath(file);
  // The same mod may lie there twice, once on and once off.
  if (existsSync(target)) return false;
  return attempt('toggle mod', () => renameFile(file, target));
}

export async function deleteModFile(instance: InstanceRecord, filename: string): Promise<boolean> {
  const file = resolveBelow(modsDir(instance), filename);
  // Without the null check, an empty name could delete the whole mods folder.
  return file !== null && attempt('delete mod', () => removeAll(file));
}

async function describeMod(folder: string, filename: string): Promise<ModFileEntry> {
  const { size, mtime } = await stat(path.join(folder, filename));
  // 'jei-1.20_forge.jar.disabled' is shown as 'jei 1.20 forge', while `filename` keeps the real
  // name for later requests.
  return {
    filename,
    name: path.parse(pathWhen(true, filename)).name.replace(/[-_]/g, ' '),
    enabled: !isSwitchedOff(filename),
    updatedAt: mtime.toISOString(),
    size,
  };
}

/**
 * Turns a thrown error into false; `what` only completes the log message.
 */
async function attempt(what: string, work: () => Promise<void>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    log.error(`Failed to ${what}:`, error);
    return false;
  }
}
