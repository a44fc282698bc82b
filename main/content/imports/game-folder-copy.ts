import { lstat } from 'node:fs/promises';
import path from 'node:path';
import type { GameType } from '../../../bridge/game-types.ts';
import { errorCode } from '../../base/errors.ts';
import { collectMoveFiles, copyEntries, type MoveFileEntry } from '../../base/files/copy.ts';

/** Says of a name at the top of a game folder whether an import takes it along. */
export type KeepEntry = (name: string, options: { isFolder: boolean }) => boolean;

const ALWAYS_SHARED = new Set([
  'logs',
  'resourcepacks',
  'saves',
  'screenshots',
  'stats',
  'options.txt',
  'optionsof.txt',
  'optionsshaders.txt',
  'servers.dat',
  'servers.dat_old',
  'hotbar.nbt',
]);
const SHARED_WHEN_MODDED = new Set(['mods', 'config', 'shaderpacks']);

/** What an instance takes from a game folder that several versions shared. */
export function isCopiedInstanceEntry(name: string, gameType: GameType): boolean {
  return ALWAYS_SHARED.has(name) || (gameType !== 'vanilla' && SHARED_WHEN_MODDED.has(name));
}

/** A world's lock belongs to the game that has it open. */
export function isNotSessionLock(file: string): boolean {
  return !file.toLowerCase().endsWith(`${path.sep}session.lock`);
}

export const keepForCurseforgeImport = allBut([
  'minecraftinstance.json',
  'manifest.json',
  'modlist.html',
  '.curseclient',
  'logs',
]);

export const keepForModrinthImport = allBut([
  'logs',
  'crash-reports',
  'profile.json',
  '.fabric',
  '.mixin.out',
]);

export const keepForMmcImport = allBut(['logs', 'crash-reports', '.fabric', '.mixin.out']);

/**
 * Copies a file or a folder of a player's game, without the locks of open worlds. What stands at
 * the destination already stays as it is.
 */
export async function copyGameData(source: string, destination: string): Promise<void> {
  const found: MoveFileEntry[] = [];
  await collectMoveFiles(source, destination, found);
  const wanted: MoveFileEntry[] = [];
  for (const entry of found) {
    if (isNotSessionLock(entry.src) && !(await exists(entry.dest))) wanted.push(entry);
  }
  await copyEntries(wanted);
}

function allBut(names: string[]): KeepEntry {
  const refused = new Set(names);
  return (name, { isFolder }) =>
    !refused.has(name) && (isFolder || !name.toLowerCase().endsWith('.log'));
}

async function exists(file: string): Promise<boolean> {
  try {
    // The link itself, wherever it leads.
    await lstat(file);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
