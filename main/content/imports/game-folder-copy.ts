import { existsSync } from 'node:fs';
import path from 'node:path';
import type { GameType } from '../../../bridge/game-types.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { copyTrees, measureTrees, type CopiedTree } from '../../base/files/copy-trees.ts';
import { ensureFreeSpace } from '../../base/files/disk-space.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { createLogger } from '../../base/log.ts';
import { MAP_FOLDERS, MOD_FOLDERS, OPTION_FILES, SERVER_FILES } from '../player-files.ts';

const log = createLogger('Instance/Import');

/** Tells whether an import includes a file or folder at the top of a game folder. */
export type KeepEntry = (name: string, options: { isFolder: boolean }) => boolean;

const ALWAYS_SHARED = new Set([
  'backups',
  'logs',
  'resourcepacks',
  'saves',
  'screenshots',
  'stats',
  ...OPTION_FILES,
  ...SERVER_FILES,
]);
const SHARED_WHEN_MODDED = new Set([
  ...MOD_FOLDERS,
  'shaderpacks',
  'replay_recordings',
  'flashback',
  ...MAP_FOLDERS,
]);

/** Leaves out the files that lock worlds while they are open. */
const COPY_OPTIONS = { leaveOut: /^session\.lock$/i, followLinks: true };

/** When several profiles use one game folder, tells whether an import copies this entry of it. */
export function isCopiedInstanceEntry(name: string, gameType: GameType): boolean {
  return ALWAYS_SHARED.has(name) || (gameType !== 'vanilla' && SHARED_WHEN_MODDED.has(name));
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

/** Leaves out files that launchers may have put into a profile's own game folder. */
export const keepForOfficialImport = allBut([
  'versions',
  'libraries',
  'assets',
  'assetpacks',
  'bin',
  'runtime',
  'webcache',
  'logs',
  'launcher_profiles.json',
  'launcher_profiles_microsoft_store.json',
  'launcher_accounts.json',
  'launcher_accounts_microsoft_store.json',
  'launcher_settings.json',
  'launcher_msa_credentials.json',
  'launcher_ui_state.json',
  'launcher_gamelogs',
  'usercache.json',
  'realms_persistence.json',
  'launcher.pid',
  'tarnwick',
  'tarnwick-fx.jar',
  'tarnwick_data.bin',
  'tarnwick_logs.txt',
  'tarnwick.vmoptions',
]);

/** Unfinished downloads aren't copied with an instance: they go on in the original. */
const LOCK_OR_DOWNLOAD = /^session\.lock$|\.download(?:\.tmp)?$/i;

/**
 * Copies files and folders of an instance, without locks of open worlds and unfinished downloads.
 * Files that the destination already has stay as they are. Links are followed: otherwise, a change
 * to the copy could also change the original.
 */
export function copyGameData(trees: readonly CopiedTree[]): Promise<void> {
  return copyTrees(trees, { ...COPY_OPTIONS, leaveOut: LOCK_OR_DOWNLOAD });
}

export interface GameFolderCopy {
  /** `source` and `target` must both exist. */
  source: string;
  target: string;
  keep: KeepEntry;
  /** Called with the name of each entry at the top of the folder, when its turn has come. */
  onEntry: (name: string) => void;
  signal: AbortSignal;
}

/** Copies the entries of another launcher's game folder that `keep` accepts, if they have room. */
export async function copyGameFolder(copy: GameFolderCopy): Promise<void> {
  const { target, onEntry, signal } = copy;
  const trees = await findKept(copy);
  const options = { ...COPY_OPTIONS, signal };
  // On a disk that the copy has filled, a game that is being played could not save its world.
  const { bytes } = await measureTrees(trees, options);
  await ensureFreeSpace(target, bytes);
  await copyTrees(trees, { ...options, onTree: ({ source }) => onEntry(path.basename(source)) });
}

/**
 * Moves the entries of another launcher's game folder that `keep` accepts. After a failure, they
 * are moved back. From another volume, they are only copied.
 */
export async function moveGameFolder(move: GameFolderCopy): Promise<void> {
  const { onEntry, signal } = move;
  const moved: CopiedTree[] = [];
  try {
    for (const tree of await findKept(move)) {
      signal.throwIfAborted();
      onEntry(path.basename(tree.source));
      try {
        await renameReplacing(tree.source, tree.destination);
        moved.push(tree);
      } catch (error) {
        if (errorCode(error) !== 'EXDEV') throw error;
        return await copyGameFolder(move);
      }
    }
  } catch (error) {
    await moveBack(moved);
    throw error;
  }
}

/** Leaves a file where it is if another one has appeared at its old place meanwhile. */
async function moveBack(moved: readonly CopiedTree[]): Promise<void> {
  for (const { source, destination } of moved) {
    try {
      if (existsSync(source)) throw new Error('There is another one by now');
      await renameFile(destination, source);
    } catch (error) {
      log.error(`${destination} stays, and did not go back to ${source}:`, errorMessage(error));
    }
  }
}

async function findKept({ source, target, keep }: GameFolderCopy): Promise<CopiedTree[]> {
  const entries = await entriesOf(source);
  return entries
    .filter((entry) => keep(entry.name, { isFolder: entry.isDirectory() }))
    .map(({ name }) => ({ source: path.join(source, name), destination: path.join(target, name) }));
}

function allBut(names: string[]): KeepEntry {
  const refused = new Set(names);
  return (name, { isFolder }) =>
    !refused.has(name) && (isFolder || !name.toLowerCase().endsWith('.log'));
}
