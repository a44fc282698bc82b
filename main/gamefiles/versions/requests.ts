/*
 * Connects the versions part of the bridge to a single version cache, fetched once at
 * registration; the list of local versions bypasses that cache.
 */
import { API } from '../../../bridge/api.ts';
import { serve } from '../../core/bridge.ts';
import { getVersionCache } from './version-cache.ts';
import { listLocalVersions } from './version-folders.ts';

export function registerVersionsRequests(): void {
  const versions = getVersionCache();
  serve(API.versions, {
    getVanilla: () => versions.getVanillaManifest(),
    getModded: (gameType) => versions.getModdedManifest(gameType),
    getLocal: () => listLocalVersions(),
    clearCache: () => versions.clearCache(),
  });
}
