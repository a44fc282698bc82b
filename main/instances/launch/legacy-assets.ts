/*
 * Gives old game versions their assets as plainly named files. The launch passes in a resolved
 * version, whose index is read from disk and decides the target: a shared folder below the assets
 * directory, or the instance's own `resources` folder. The listed objects are then copied there
 * from the store, where files are named by hash. A failure on the way is logged and not thrown, so
 * the launch goes on without the missing copies.
 */
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createFolderOnce } from '../../base/files/create-folder.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { ASSETS_DIR } from '../../core/paths.ts';
import { factsOf } from '../../gamefiles/downloads/file-facts.ts';

const log = createLogger('Game/Assets');

const COPIES_AT_ONCE = 16;

/**
 * Old versions look for their sounds and texts by name, and not by hash, so this makes copies under
 * those names. It skips names that lead out of the folder: the index may come from a modpack.
 */
export async function prepareLegacyAssets(
  { assetIndex }: ResolvedVersion,
  instance: InstanceRecord,
): Promise<void> {
  try {
    const indexes = path.join(ASSETS_DIR, 'indexes');
    const index = await readLegacyIndex(safeJoinInside(indexes, `${assetIndex.id}.json`));
    // If an index sets both flags, `virtual` wins and nothing is written to the instance.
    const target = index?.virtual
      ? safeJoinInside(ASSETS_DIR, 'virtual', assetIndex.id)
      : index?.map_to_resources
        ? path.join(instance.directory, 'resources')
        : undefined;
    if (!target || !isJsonObject(index?.objects)) return;
    await copyObjects(index.objects, path.join(ASSETS_DIR, 'objects'), target);
    // This needs the target folder, which `copyObjects` creates even for an empty list.
    await writeFile(path.join(target, '.lastused'), new Date().toISOString());
  } catch (error) {
    log.warn('Failed to prepare the assets of an old version:', errorMessage(error));
  }
}

/** Undefined for a new version: parsing its long index would delay every launch. */
async function readLegacyIndex(file: string): Promise<Record<string, unknown> | undefined> {
  try {
    const bytes = await readFile(file);
    // The marks may also stand in the file with the value false, so the caller still checks the
    // parsed flags.
    if (!['"virtual"', '"map_to_resources"'].some((mark) => bytes.includes(mark))) return undefined;
    const index: unknown = JSON.parse(bytes.toString('utf8'));
    return isJsonObject(index) ? index : undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

async function copyObjects(
  objects: Record<string, unknown>,
  objectsDir: string,
  target: string,
): Promise<void> {
  const createFolder = createFolderOnce();
  const limit = createLimiter(COPIES_AT_ONCE);
  await createFolder(target);
  await Promise.all(
    Object.entries(objects).map(([name, object]) =>
      limit(async () => {
        const hash = isJsonObject(object) ? object.hash : undefined;
        const copy = joinIfSafe(target, name);
        // The hash becomes part of a path, and 40 hex digits leave no room for separators or dots.
        if (!copy || typeof hash !== 'string' || !/^[0-9a-f]{40}$/i.test(hash)) {
          log.warn(`Skipping the asset ${JSON.stringify(name)}: its name or hash is unsafe`);
          return;
        }
        // A hash that begins with "ab12" is looked up as `objects/ab/ab12…`.
        const source = path.join(objectsDir, hash.slice(0, 2), hash);
        // An existing copy is kept without comparing its content, and an object missing from the
        // store is passed over silently.
        if ((await factsOf(copy)) || !(await factsOf(source))) return;
        await createFolder(path.dirname(copy));
        // Half a copy would be taken for a whole one the next time.
        await replaceFile(copy, (temporary) => copyFile(source, temporary));
      }),
    ),
  );
}

/**
 * Turns the exception into undefined, so that one bad name costs one asset and doesn't reject the
 * whole `Promise.all`.
 */
function joinIfSafe(folder: string, name: string): string | undefined {
  try {
    return safeJoinInside(folder, name);
  } catch {
    return undefined;
  }
}
