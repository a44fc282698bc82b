import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPlatformItem, type PlatformItem } from '../../../bridge/content-platforms.ts';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { hasVersionSource } from '../../../bridge/game-types.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type {
  ExportBlockReason,
  ExportCandidate,
  ExportPreview,
} from '../../../bridge/records/pack-export.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { realPlace } from '../../base/files/real-place.ts';
import { isInsidePath, pathKey, toForwardSlashes } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import { isCopiedInstanceEntry } from '../../content/imports/game-folder-copy.ts';
import { loadContentManifest } from '../../content/manager/content-manifest.ts';
import { MAP_FOLDERS } from '../../content/player-files.ts';
import { isInstallComplete } from '../records/install-complete.ts';

/** What the game and its loaders make anew. */
const NEVER_OFFERED = new Set([
  'logs',
  'crash-reports',
  'natives',
  'bin',
  '.fabric',
  '.mixin.out',
  '.modpack',
]);
/**
 * Where mods store the player's sign-ins, and where the game stores the keys that prove who he is.
 * Whoever has them can play in his name.
 */
const SIGN_INS = [
  '_ias_accounts_do_not_send_to_anyone',
  'profilekeys',
  'config/accountsx',
  'config/ias.json',
  'config/oauth/profiles.json',
  'config/opsec-accounts.json',
  'essential/microsoft_accounts.json',
  'meteor-client/accounts.nbt',
  'liquidbounce/accounts.json',
];
/**
 * The player's own folders, in lower case: worlds and copies of them, pictures and recordings, and
 * what mods store about the servers that he plays on.
 */
const NOT_CHOSEN_AT_FIRST = new Set([
  'saves',
  'backup',
  'backups',
  'simplebackups',
  'screenshots',
  'replay_recordings',
  'replay_videos',
  'flashback',
  'voicechat_recordings',
  'journeymap',
  'voxelmap',
  'xaero',
  'xaerowaypoints',
  'xaerowaypoints_backup032021',
  'xaerowaypoints_backup240807',
  'xaeroworldmap',
  'baritone',
  '.bobby',
  '.voxy',
  'distant_horizons_server_data',
  'downloads',
  'server-resource-packs',
  'local',
  'config/litematica',
  'config/minihud',
]);
const JUNK = new Set(['session.lock', '.ds_store', 'thumbs.db']);

export function exportBlockReason(instance: InstanceRecord | null): ExportBlockReason | undefined {
  if (!instance) return 'not_found';
  if (isDefaultInstance(instance)) return 'default_instance';
  const { gameType, loaderVersion } = instance;
  // The launcher that imports the pack has to find the loader.
  const isKnown = hasVersionSource(gameType) && (gameType === 'vanilla' || Boolean(loaderVersion));
  if (!isKnown) return 'unsupported_loader';
  return isInstallComplete(instance) ? undefined : 'install_incomplete';
}

export async function previewExport(instance: InstanceRecord | null): Promise<ExportPreview> {
  const reason = exportBlockReason(instance);
  if (reason || !instance) return { exportable: false, reason, defaultName: '', candidates: [] };
  const { content } = loadContentManifest(instance.id);
  const candidates = await listExportCandidates(instance, content);
  return { exportable: true, defaultName: instance.name, candidates };
}

/** The folders of an instance, each with what is directly in it. */
async function listExportCandidates(
  { directory, gameType }: InstanceRecord,
  content: readonly ContentItem[],
): Promise<ExportCandidate[]> {
  const tracked = new Set(content.filter(isPointerItem).map(({ filePath }) => pathKey(filePath)));
  const offered = await offeredFolders(directory);
  const folders = offered.map(async ({ name, isLink }): Promise<ExportCandidate> => {
    // A link is ticked by default only if it replaces a folder of the game: others may be private.
    const isOfGame =
      !isLink || (isCopiedInstanceEntry(name, gameType) && !MAP_FOLDERS.includes(name));
    const defaultChecked = isOfGame && isChosenAtFirst(name);
    const entries = (await offeredIn(directory, name)).map(async (entry) => ({
      ...entry,
      size: entry.size ?? (await folderSize(path.join(directory, entry.path))),
      defaultChecked: defaultChecked && isChosenAtFirst(entry.path),
      tracked: tracked.has(pathKey(entry.path)),
    }));
    const children = await Promise.all(entries);
    const size = children.reduce((sum, child) => sum + child.size, 0);
    return { path: name, kind: 'dir', size, defaultChecked, tracked: false, children };
  });
  return Promise.all(folders);
}

function isChosenAtFirst(place: string): boolean {
  return !NOT_CHOSEN_AT_FIRST.has(place.toLowerCase());
}

interface OfferedFolder {
  name: string;
  isLink: boolean;
}

/** Returns the folders that a pack can hold. Files beside them ("options.txt") are personal. */
export async function offeredFolders(directory: string): Promise<OfferedFolder[]> {
  if (!existsSync(directory)) return [];
  const instance = await realPlace(directory);
  const entries = await entriesOf(directory);
  const folders = entries
    .filter(({ name }) => !NEVER_OFFERED.has(name) && !isSignIn(name))
    .map(async (entry): Promise<OfferedFolder[]> => {
      const { name } = entry;
      const folder = path.join(directory, name);
      if (!(await statusOf(folder))?.isDirectory()) return [];
      const isLink = entry.isSymbolicLink();
      // Leaves out a link to a folder that holds the instance itself, such as a whole drive.
      if (isLink && isInsidePath(instance, await realPlace(folder))) return [];
      return [{ name, isLink }];
    });
  return (await Promise.all(folders)).flat().sort((a, b) => a.name.localeCompare(b.name));
}

interface OfferedEntry {
  path: string;
  kind: ExportCandidate['kind'];
  /** Only set for files. */
  size?: number;
}

/** Folders first. What can't be read is left out. */
export async function offeredIn(directory: string, folder: string): Promise<OfferedEntry[]> {
  const names = await readdir(path.join(directory, folder));
  const isSecret = await signInsOf(directory, folder);
  const entries = names
    .filter((name) => !isSecret(name))
    .sort((a, b) => a.localeCompare(b))
    .map(async (name): Promise<OfferedEntry[]> => {
      const entry = `${folder}/${name}`;
      const facts = await stat(path.join(directory, entry)).catch(() => undefined);
      if (facts?.isDirectory()) return [{ path: entry, kind: 'dir' }];
      return facts?.isFile() && !isJunk(name)
        ? [{ path: entry, kind: 'file', size: facts.size }]
        : [];
    });
  const { dir = [], file = [] } = Object.groupBy(
    (await Promise.all(entries)).flat(),
    ({ kind }) => kind,
  );
  return [...dir, ...file];
}

export function isJunk(name: string): boolean {
  return JUNK.has(name.toLowerCase()) || name.toLowerCase().endsWith('.log');
}

/** Returns a function that tells if an entry of `folder` holds sign-ins. `folder` may be a link. */
export async function signInsOf(
  directory: string,
  folder: string,
): Promise<(name: string) => boolean> {
  const instance = await realPlace(directory);
  const place = path.relative(instance, await realPlace(path.join(directory, folder)));
  return (name) => isSignIn(`${folder}/${name}`) || isSignIn(`${place}/${name}`);
}

/** Finds sign-ins at any depth: a folder in the instance may hold another whole game folder. */
function isSignIn(place: string): boolean {
  const names = `/${toForwardSlashes(place).toLowerCase()}/`;
  return SIGN_INS.some((signIn) => names.includes(`/${signIn}/`));
}

/** Whether a platform has the file, so that a pack need not hold it. */
export function isPointerItem(item: ContentItem): item is PlatformItem {
  const { projectId, versionId, contentType } = item;
  const isKnown = Boolean(projectId && versionId) && !projectId.startsWith('local:');
  return isPlatformItem(item) && isKnown && contentType !== 'world' && contentType !== 'modpack';
}
