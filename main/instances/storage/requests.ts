import path from 'node:path';
import { API } from '../../../bridge/api.ts';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { lastPlayedOf } from '../../../bridge/last-played.ts';
import type {
  ClearCacheResult,
  SharedFolder,
  StorageSummary,
} from '../../../bridge/records/storage.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorMessage } from '../../base/errors.ts';
import { clearDirectoryContents, emptyOwnFolder } from '../../base/files/clear-folder.ts';
import { getDiskSpace } from '../../base/files/disk-space.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { createLogger } from '../../base/log.ts';
import { getApiResponseCache } from '../../content/platforms/response-cache.ts';
import { broadcastToWindows, serve } from '../../core/bridge.ts';
import { assertNothingInstalls, assertNothingPlays } from '../../core/idle-checks.ts';
import { CACHE_DIR, DATA_DIR, INSTALLERS_DIR, REMOTE_IMAGE_CACHE_DIR } from '../../core/paths.ts';
import { getUpdateManager } from '../../core/updater/updater-service.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getPlatform } from '../../platform/current.ts';
import { getGameRunner } from '../launch/game-runner.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { listSharedFolders } from './shared-folders.ts';
import { SizeComputation, type MeasuredItem } from './size-computation.ts';

const log = createLogger('Storage');

/** Folders whose content can be fetched again. This leaves out OptiFine's installers. */
const CACHE_DIRS = [
  CACHE_DIR,
  REMOTE_IMAGE_CACHE_DIR,
  path.join(INSTALLERS_DIR, 'forge'),
  path.join(INSTALLERS_DIR, 'neoforge'),
];

export function registerStorageRequests(): void {
  const sizes = new SizeComputation();
  serve(API.storage, {
    getSummary,
    computeSizes: () =>
      sizes.run(measuredItems(), (size) => broadcastToWindows('storage:item-size', size)),
    clearShared,
    clearCache,
  });
}

async function getSummary(): Promise<StorageSummary> {
  const instances = getInstanceManager().getInstances();
  return {
    basePath: DATA_DIR,
    ...(await getDiskSpace(DATA_DIR)),
    instances: instances.map((instance) => {
      const { id, name, icon, directory } = instance;
      const lastPlayed = lastPlayedOf(instance);
      return {
        id,
        name,
        ...(icon !== undefined && { icon }),
        ...(lastPlayed !== undefined && { lastPlayed }),
        directory,
      };
    }),
    sharedFolders: sharedFolders(),
  };
}

function measuredItems(): MeasuredItem[] {
  const instances = getInstanceManager().getInstances();
  return [
    ...instances.map(({ id, directory }) => ({ kind: 'instance', id, path: directory }) as const),
    ...sharedFolders().map(({ id, path }) => ({ kind: 'shared', id, path }) as const),
  ];
}

function sharedFolders(): SharedFolder[] {
  const isNeeded = getInstanceManager()
    .getInstances()
    .some((instance) => !isDefaultInstance(instance));
  return listSharedFolders({ isNeeded });
}

async function clearShared(id: string): Promise<SuccessResult> {
  try {
    const folder = sharedFolders().find((each) => each.id === id);
    if (!folder) throw new Error(`Unknown shared folder: ${id}`);
    if (!folder.removable) throw new Error(`Shared folder not removable: ${id}`);
    assertNothingPlays();
    assertNothingInstalls();
    await emptyOwnFolder(folder.path);
    getGameRunner().invalidateVerificationCache();
    // Otherwise the next installation would find descriptions in memory, and not store them again.
    getVersionCache().clearCache();
    return { success: true };
  } catch (error) {
    log.error(`storage-clear-shared failed for ${id}:`, errorMessage(error));
    return { success: false, error: errorMessage(error) };
  }
}

async function clearCache(): Promise<ClearCacheResult> {
  try {
    // An installation may be running an installer from the cache.
    assertNothingInstalls();
    const sizes = await Promise.all(CACHE_DIRS.map((folder) => folderSize(folder)));
    await Promise.all(CACHE_DIRS.map(clearDirectoryContents));
    getApiResponseCache().clear();
    await getUpdateManager().clearStagedUpdate();
    await getPlatform().windows.clearCache();
    return { success: true, freedBytes: sizes.reduce((sum, size) => sum + size, 0) };
  } catch (error) {
    log.error('storage-clear-cache failed', error);
    return { success: false, freedBytes: 0, error: errorMessage(error) };
  }
}
