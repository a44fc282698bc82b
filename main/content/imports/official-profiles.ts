import { lstatSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import {
  detectGameTypeFromLibraries,
  gameTypeFromVersionId,
  type GameType,
} from '../../../bridge/game-types.ts';
import type { ImportItem, ImportReason } from '../../../bridge/records/launcher-import.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { isVersionName } from '../../base/files/names.ts';
import { isSamePath, pathKey } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { ornitheGameVersion } from '../../gamefiles/versions/ornithe.ts';
import {
  findVersionJsonPath,
  readOtherVersionFile,
  versionsIn,
} from '../../gamefiles/versions/other-game-folder.ts';
import { rootOfVersionChain } from '../../gamefiles/versions/version-folders.ts';
import { parseDataUrl } from '../icons/icon-store.ts';
import { sniffImageMimeType, toDataUrl } from '../icons/image-format.ts';

const log = createLogger('Instance/Import');

export const PROFILES_FILE = 'launcher_profiles.json';
/** The launcher from the Microsoft Store has a file of its own. Either file may be years old. */
const PROFILES_FILES = [PROFILES_FILE, 'launcher_profiles_microsoft_store.json'];

/** A profile of the official launcher. The player may have edited the file: a field may be anything. */
export interface OfficialProfile {
  name?: unknown;
  lastVersionId?: unknown;
  gameDir?: unknown;
  icon?: unknown;
  lastUsed?: unknown;
  javaArgs?: unknown;
  javaDir?: unknown;
  resolution?: unknown;
}

export interface ProfileVersion {
  gameType: GameType;
  /** The version's own id if the game version is unknown; "" if the profile plays the latest. */
  minecraftVersion: string;
  /** Why it can't be imported; absent when it can. */
  reason?: ImportReason;
}

/** Returns the profiles by key. Of two with the same key, the one that was used last counts. */
export async function readLauncherProfiles(root: string): Promise<Map<string, OfficialProfile>> {
  const files = await Promise.allSettled(
    PROFILES_FILES.map((name) => readProfilesFile(path.join(root, name))),
  );
  const found = files.flatMap((file) => (file.status === 'fulfilled' ? file.value : []));
  const profiles = new Map(found.sort(([, a], [, b]) => lastUseOf(a) - lastUseOf(b)));
  const failures = files.flatMap((file) => (file.status === 'rejected' ? [file.reason] : []));
  const damage = failures.find((error) => errorCode(error) !== 'ENOENT');
  if (damage) {
    if (profiles.size === 0) throw damage;
    log.warn(`Some profiles in ${root} could not be read:`, errorMessage(damage));
  } else if (failures.length === files.length) {
    throw new Error(`No ${PROFILES_FILE} found in the selected folder`, { cause: failures[0] });
  }
  return profiles;
}

async function readProfilesFile(file: string): Promise<[string, OfficialProfile][]> {
  const content: unknown = JSON.parse(await readFile(file, 'utf8'));
  const profiles = isJsonObject(content) && isJsonObject(content.profiles) ? content.profiles : {};
  return Object.entries(profiles).filter((entry): entry is [string, object] =>
    isJsonObject(entry[1]),
  );
}

function lastUseOf({ lastUsed }: OfficialProfile): number {
  return Date.parse(textOf(lastUsed)) || 0;
}

export async function describeProfile(
  root: string,
  id: string,
  profile: OfficialProfile,
): Promise<ImportItem> {
  const versionId = textOf(profile.lastVersionId);
  const { reason, minecraftVersion, gameType } = await classifyProfileVersion(root, versionId);
  const gameDir = resolveProfileGameDir(root, profile.gameDir);
  const [icon, lastUsed] = [iconOf(profile), textOf(profile.lastUsed)];
  return {
    id,
    name: textOf(profile.name) || versionId || id,
    gameType,
    minecraftVersion: minecraftVersion || versionId,
    importable: reason === undefined,
    ...(reason && { reason }),
    ...(icon && { icon }),
    ...(lastUsed && { lastUsed }),
    badges: textOf(profile.gameDir) ? [{ kind: 'own-folder' }] : [],
    sharesGameDir: gameDir === null,
    gameDir,
    gameDirKey: gameDir && pathKey(gameDir),
  };
}

/**
 * The name of a built-in icon, or a picture as a data URL. Undefined for a drawing (SVG) or a huge
 * picture: these could keep every window busy for ever.
 */
export function iconOf({ icon }: OfficialProfile): string | undefined {
  const value = textOf(icon);
  if (/^[\w-]+$/.test(value)) return value;
  const picture = parseDataUrl(value);
  return picture && toDataUrl(sniffImageMimeType(picture.bytes), picture.bytes);
}

/** Profiles' own game folders that have been seen. If one is missing later, its drive is away. */
const seenFolders = new Set<string>();

/**
 * The profile's own game folder; null when the profile plays in the launcher's folder, or its own was
 * never made. A link to a drive that is away counts as a folder. Fails if the disk gives no answer.
 */
export function resolveProfileGameDir(root: string, gameDir: unknown): string | null {
  if (typeof gameDir !== 'string' || gameDir === '') return null;
  const folder = path.resolve(root, gameDir);
  if (isSamePath(folder, path.resolve(root))) return null;
  if (lstatSync(folder, { throwIfNoEntry: false })) seenFolders.add(folder);
  return seenFolders.has(folder) ? folder : null;
}

export async function classifyProfileVersion(
  root: string,
  versionId: string,
): Promise<ProfileVersion> {
  const unknown = { gameType: 'vanilla', minecraftVersion: versionId } as const;
  if (versionId === '' || versionId === 'latest-release' || versionId === 'latest-snapshot') {
    return { ...unknown, minecraftVersion: '', reason: 'rolling' };
  }
  if (!isVersionName(versionId)) return { ...unknown, reason: 'version-unreadable' };
  const file = await findVersionJsonPath(root, versionId);
  if (!file) return { ...unknown, reason: 'version-not-found' };
  const version = await readOtherVersionFile(file);
  if (!version) return { ...unknown, reason: 'version-unreadable' };
  const gameType = localVersionGameType(version);
  const ornitheVersion = gameType === 'ornithe' ? ornitheGameVersion(version) : undefined;
  return {
    gameType,
    minecraftVersion: ornitheVersion ?? (await rootOfVersionChain(versionId, versionsIn(root))),
  };
}

export function localVersionGameType({ id, inheritsFrom, libraries = [] }: VersionJson): GameType {
  return (
    detectGameTypeFromLibraries(libraries.map(({ name }) => name ?? '')) ??
    gameTypeFromVersionId(id) ??
    (inheritsFrom ? 'custom' : 'vanilla')
  );
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
