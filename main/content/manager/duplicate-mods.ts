/*
 * Groups the enabled mods of one instance by the mod id inside their files and returns the ids
 * that more than one file carries. The manifest supplies the candidates, and `describeMods` joins
 * each with its file's metadata, reading through the shared cache. Neither the manifest nor a mod
 * file is changed here.
 */
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type {
  DuplicateModFile,
  DuplicateModGroup,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { getInstances } from '../../core/registry.ts';
import { modMetadataCache } from './content-caches.ts';
import { loadContentManifest } from './content-manifest.ts';
import { readModMetadata } from './read-mod-metadata.ts';
import { readUnlessKnown } from './read-unless-known.ts';

/** Finds switched-on mods that share a mod id: the game would refuse to start with them. */
export async function findDuplicateMods(instanceId: string): Promise<DuplicateModGroup[]> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return [];
  const mods = loadContentManifest(instanceId).content.filter(
    (item) => item.contentType === 'mod' && item.enabled && !isKeptAside(instance, item),
  );
  if (mods.length < 2) return [];
  const files = await describeMods(instance, mods);
  // Ids are compared trimmed and in lower case, so 'Example' and 'example ' fall into one group.
  // The group reports that normalized id, while each file entry keeps its own spelling.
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

async function describeMods(
  instance: InstanceRecord,
  mods: readonly ContentItem[],
): Promise<DuplicateModFile[]> {
  const filePaths = mods.map(({ filePath }) => filePath);
  const known = await readUnlessKnown(instance, filePaths, {
    cache: modMetadataCache,
    read: async (file) => ({ info: await readModMetadata(file, instance.gameType) }),
  });
  return mods.flatMap((mod) => {
    const { filePath, filename, name, contentType, enabled } = mod;
    const info = known.get(filePath)?.info;
    // A file without readable mod metadata has no id to compare, so it drops out.
    if (info?.kind !== 'mod') return [];
    const { id: modId, version } = info.metadata;
    // An empty version number in the manifest also gives way to the one from the file.
    const versionNumber = mod.versionNumber || version;
    return [{ filePath, filename, name, contentType, enabled, versionNumber, modId }];
  });
}
