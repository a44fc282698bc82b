import { mkdir, readdir, rm } from 'node:fs/promises';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorCode, errorMessage, isDiskFull } from '../../base/errors.ts';
import { emptyOwnFolder } from '../../base/files/clear-folder.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import {
  clearHiddenLeftovers,
  hideForDeletion,
  removeIfPossible,
} from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { getRunningImports } from '../../content/imports/running-imports.ts';
import { removeContentCaches } from '../../content/manager/content-caches.ts';
import {
  emptyContentManifest,
  saveContentManifest,
} from '../../content/manager/content-manifest.ts';
import { withInstanceLock } from '../../core/instance-lock.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { assertNotInstalling, assertNotPlaying } from './busy.ts';
import { createDefaultInstance, type DefaultInstanceId } from './default-instances.ts';
import { getInstaller } from './installer.ts';
import type { InstanceStorage } from './instance-storage.ts';
import { instanceNotFound, refusal, type InstanceTools } from './instance-tools.ts';
import { assertNotLinked } from './linked-files.ts';

const log = createLogger('Instances');

export async function deleteInstance(
  id: string,
  { deleteData }: { deleteData: boolean },
  tools: InstanceTools,
): Promise<void> {
  const { list, storage } = tools;
  log.info(`deleteInstance ${id}`, { deleteData }, new Error('Called from').stack ?? '');
  const record = list.getUsable(id);
  if (!record) throw instanceNotFound(id);
  if (isDefaultInstance(record)) throw refusal('Cannot delete default instances');
  assertNotPlaying(id);
  if (deleteData) await assertNotLinked(id, tools);
  // An installation or import would go on writing into the folder.
  await Promise.all([getInstaller().cancelAndWait(id), getRunningImports().cancelAndWait(id)]);
  assertNotPlaying(id);

  const remove = async (): Promise<void> => {
    const folder = storage.getInstanceDirectory(id);
    const aside = deleteData ? await putFolderAside(folder) : undefined;
    try {
      list.remove(id);
    } catch (error) {
      if (!aside) throw error;
      if (!isDiskFull(error)) {
        await renameFile(aside, folder);
        throw error;
      }
      // On a full disk, the list can't be saved until the files are deleted.
      await removeAll(aside);
      list.remove(id);
    }
    try {
      await rm(storage.getManifestPath(id), { force: true });
      removeContentCaches(id);
    } catch (error) {
      log.warn(`Failed to remove instance manifest for ${id}: ${errorMessage(error)}`);
    }
    if (aside) await removeIfPossible(aside);
  };
  // A mod that is being downloaded would bring the folder back.
  await list.whileUnusable(id, () => withInstanceLock(id, remove));
}

/**
 * Removes hidden folders that earlier runs have left: instances that could not be deleted completely,
 * and those that were still being made when the program ended.
 */
export async function clearLeftovers(storage: InstanceStorage): Promise<void> {
  await clearHiddenLeftovers(storage.getInstancesDirectory()).catch((error: unknown) =>
    log.debug('No leftovers of instances to clear:', errorMessage(error)),
  );
}

/** Empties a built-in instance and starts its record anew. */
export async function purgeInstanceData(id: string, tools: InstanceTools): Promise<void> {
  const { list, storage, now } = tools;
  const record = list.getUsable(id);
  if (!record) throw instanceNotFound(id);
  if (!isDefaultInstance(record)) throw refusal('Only default instances can be reset');
  assertNotPlaying(id);
  assertNotInstalling(id);

  const folder = storage.getInstanceDirectory(id);
  await list.whileUnusable(id, async () => {
    await assertNotLinked(id, tools);
    await withInstanceLock(id, () => emptyFolder(folder));
  });
  try {
    saveContentManifest(id, emptyContentManifest());
    removeContentCaches(id);
  } catch (error) {
    log.warn(`Failed to reset instance manifest for ${id}: ${errorMessage(error)}`);
  }
  list.replace(freshRecord(list.get(id) ?? record, now()));
  log.info(`Reset default instance ${id}`);
}

/**
 * Takes the folder away as a whole or not at all: an instance that stays must not lack files.
 * Returns its new place; undefined if there is no folder.
 */
async function putFolderAside(folder: string): Promise<string | undefined> {
  try {
    return await hideForDeletion(folder);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    log.error(`Failed to remove instance directory ${folder}: ${errorMessage(error)}`);
    throw filesStay(errorMessage(error), error);
  }
}

async function emptyFolder(folder: string): Promise<void> {
  let left: string[];
  try {
    await emptyOwnFolder(folder);
    await mkdir(folder, { recursive: true });
    left = await readdir(folder);
  } catch (error) {
    log.error(`Failed to clear instance directory ${folder}: ${errorMessage(error)}`);
    throw filesStay(errorMessage(error), error);
  }
  if (left.length === 0) return;
  log.error(`Purge left ${left.length} entries in ${folder}`);
  const message = `Failed to delete ${left.length} instance file(s)`;
  throw new VersionManagerError('IO_ERROR', message);
}

function freshRecord(old: InstanceRecord, now: Date): InstanceRecord {
  // `installedVersion` is kept, since the files of a version lie outside the instance.
  const { id, directory, createdAt, pinned, installedVersion } = old;
  return {
    ...createDefaultInstance(id as DefaultInstanceId, { directory, now }),
    createdAt,
    pinned,
    installedVersion,
  };
}

function filesStay(reason: string, cause: unknown): VersionManagerError {
  return new VersionManagerError('IO_ERROR', `Failed to delete instance files: ${reason}`, cause);
}
