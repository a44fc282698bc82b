import { stat } from 'node:fs/promises';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type {
  DuplicateModFile,
  DuplicateModGroup,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { sameSizeAndMtime } from '../../base/files/versioned-cache.ts';
import { createLimiter } from '../../base/limiter.ts';
import { getInstances } from '../../core/registry.ts';
import { loadModMetadataCache, saveModMetadataCache } from './content-caches.ts';
import { itemPath } from './content-folders.ts';
import { loadContentManifest } from './content-manifest.ts';
import { log } from './content-tools.ts';
import { FILES_AT_ONCE } from './identify-files.ts';
import { readModMetadata } from './read-mod-metadata.ts';

/** Switched-on mods of which the game would find two, and refuse to start. */
export async function findDuplicateMods(instanceId: string): Promise<DuplicateModGroup[]> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return [];
  const mods = loadContentManifest(instanceId).content.filter(
    ({ contentType, enabled }) => contentType === 'mod' && enabled,
  );
  if (mods.length < 2) return [];
  const files = await describeMods(instance, mods);
  const groups = Map.groupBy(files, ({ modId }) => modId.trim().toLowerCase());
  return [...groups]
    .filter(([modId, { length }]) => modId !== '' && length > 1)
    .map(([modId, same]) => ({
      modId,
      name: same.find(({ name }) => name !== '')?.name ?? modId,
      files: same.toSorted((a, b) => a.filename.localeCompare(b.filename)),
    }))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

/** A jar is opened only when it has changed since it was last read. */
async function describeMods(
  instance: InstanceRecord,
  mods: readonly ContentItem[],
): Promise<DuplicateModFile[]> {
  const cache = loadModMetadataCache(instance.id);
  const limit = createLimiter(FILES_AT_ONCE);
  let isChanged = false;
  const described = await Promise.all(
    mods.map((mod) =>
      limit(async () => {
        const { filePath, filename, name, contentType, enabled } = mod;
        try {
          const file = itemPath(instance, mod);
          const { size, mtimeMs } = await stat(file);
          let entry = cache[filePath];
          if (!entry || !sameSizeAndMtime(entry, { size, mtimeMs })) {
            entry = { size, mtimeMs, info: await readModMetadata(file, instance.gameType) };
            cache[filePath] = entry;
            isChanged = true;
          }
          if (entry.info.kind !== 'mod') return [];
          const { id: modId, version } = entry.info.metadata;
          const versionNumber = mod.versionNumber || version;
          return [{ filePath, filename, name, contentType, enabled, versionNumber, modId }];
        } catch (error) {
          log.debug(`Can't read ${filePath}:`, error);
          return [];
        }
      }),
    ),
  );
  if (isChanged) saveModMetadataCache(instance.id, cache);
  return described.flat();
}
