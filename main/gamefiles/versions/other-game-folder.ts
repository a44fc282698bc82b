import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { AssetIndexReference, VersionJson } from '../../../bridge/records/version-json.ts';
import { isVersionName } from '../../base/files/names.ts';
import { followVersionChain, readVersionFile, versionJsonPath } from './version-folders.ts';

/** Versions in the game folder of another launcher, which may name folders as it likes. */

/**
 * Reads a version's description. Old Forge versions don't say which game version they extend, so
 * `inheritsFrom` is filled in from their id: "1.6.4" for "1.6.4-Forge9.11.1.965".
 */
export async function readOtherVersionFile(file: string): Promise<VersionJson | undefined> {
  const version = await readVersionFile(file);
  if (!version || version.inheritsFrom || version.assetIndex) return version;
  const [, game] = /^([\d.]+)-forge/i.exec(version.id) ?? [];
  return game ? { ...version, inheritsFrom: game } : version;
}

export async function findVersionJsonPath(
  gameDir: string,
  id: string,
): Promise<string | undefined> {
  if (!isVersionName(id)) return undefined;
  const versionsDir = path.join(gameDir, 'versions');
  const usual = versionJsonPath(id, versionsDir);
  if (existsSync(usual)) return usual;
  // A versions folder that is missing or can't be read counts as empty.
  for (const name of await readdir(versionsDir).catch(() => [])) {
    const file = versionJsonPath(name, versionsDir);
    if ((await readVersionFile(file))?.id === id) return file;
  }
  return undefined;
}

/** The version's own asset index, or else the one that it inherits from another version. */
export async function findAssetIndexInChain(
  gameDir: string,
  id: string,
): Promise<AssetIndexReference | undefined> {
  for await (const { version } of followVersionChain(id, versionsIn(gameDir))) {
    if (version.assetIndex) return version.assetIndex;
  }
  return undefined;
}

/** Returns the function with which `followVersionChain` reads the versions of this game folder. */
export function versionsIn(gameDir: string): (id: string) => Promise<VersionJson | undefined> {
  return async (id) => {
    const file = await findVersionJsonPath(gameDir, id);
    return file === undefined ? undefined : readOtherVersionFile(file);
  };
}
