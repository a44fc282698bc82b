/*
 * Works out the version entry from which an imported instance is created. A vanilla version must
 * be in the version cache, or the import fails here. For a loader, the id and address are computed
 * from the three given values, without a check that such a loader version exists.
 */
import { isFabricMetaGameType } from '../../../bridge/game-types.ts';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ModdedVersionEntry, VersionEntry } from '../../../bridge/records/versions.ts';
import {
  fabricMetaConfig,
  fabricMetaProfileUrl,
  fabricMetaVersionId,
} from '../../gamefiles/versions/fabric-meta.ts';
import { installerVersionId } from '../../gamefiles/versions/installer-versions.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';

export interface ImportedVersion {
  gameType: GameType;
  mcVersion: string;
  /** If absent, the instance plays the game without a loader. */
  loaderVersion?: string | undefined;
}

/** Returns the entry that this launcher's version picker has for the imported version. */
export async function buildImportVersionEntry({
  gameType,
  mcVersion,
  loaderVersion,
}: ImportedVersion): Promise<VersionEntry | ModdedVersionEntry> {
  // A modded game type without a loader version counts as vanilla, too: `forge` with 1.20.1 and no
  // loader gives the plain 1.20.1 entry.
  if (gameType === 'vanilla' || !loaderVersion) {
    const entry = await getVersionCache().findVanillaVersion(mcVersion);
    if (!entry) throw new Error(`Minecraft version ${mcVersion} not found`);
    return entry;
  }
  // Both dates of the entry are the moment of the import, as no release date is looked up.
  const time = new Date().toISOString();
  const entry = {
    type: 'release',
    time,
    releaseTime: time,
    minecraft: mcVersion,
    mcversion: mcVersion,
    loader: loaderVersion,
    recommended: false,
  } as const;
  if (isFabricMetaGameType(gameType)) {
    return {
      ...entry,
      id: fabricMetaVersionId(fabricMetaConfig(gameType), mcVersion, loaderVersion),
      url: fabricMetaProfileUrl(gameType, mcVersion, loaderVersion),
      installMethod: 0,
    };
  }
  const id = installerVersionId(gameType, mcVersion, loaderVersion);
  return { ...entry, id, url: '', installMethod: 1 };
}
