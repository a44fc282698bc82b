import path from 'node:path';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';
import { isSamePath, pathKey } from '../../base/files/safe-paths.ts';
import { contentFolderType, isPresent, possiblePaths } from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { hashFiles, type HashedFile } from './identify-files.ts';
import { scanRawUnmanagedFiles } from './unmanaged-files.ts';

/** Loads the manifest and updates items whose files were renamed. Needs the content lock. */
export async function loadWithRenamedFiles(instance: InstanceRecord): Promise<ContentManifest> {
  const manifest = loadContentManifest(instance.id);
  if ((await followRenamedFiles(instance, manifest)) > 0) {
    saveContentManifest(instance.id, manifest);
  }
  return manifest;
}

/**
 * Updates items whose files somebody has renamed, or turned on or off, by hand. Otherwise a mod of
 * a modpack would count as the player's own. When a modpack's missing file is back, lists its item
 * again. Returns how many items have found their file.
 */
export async function followRenamedFiles(
  instance: InstanceRecord,
  manifest: ContentManifest,
): Promise<number> {
  const missing = manifest.content.filter((item) => !isPresent(instance, item));
  const { awayFromModpack = [] } = manifest;
  if (missing.length + awayFromModpack.length === 0) return 0;
  const unlisted = new Map(
    [
      ...(await scanRawUnmanagedFiles(instance, manifest)),
      ...findElsewhere(instance, [...missing, ...awayFromModpack], manifest),
    ].map((file) => [file.filePath, file]),
  );
  const found = new Set<ContentItem>();
  const follow = (item: ContentItem, filePath: string): void => {
    const { filename } = unlisted.get(filePath)!;
    Object.assign(item, { filePath, filename, enabled: !isSwitchedOff(filename) });
    unlisted.delete(filePath);
    found.add(item);
  };

  for (const item of missing) {
    const basePath = pathWhen(true, item.filePath);
    const twin = [...unlisted.keys()].find((file) => isSamePath(pathWhen(true, file), basePath));
    if (twin) follow(item, twin);
  }
  const sought = [...missing, ...awayFromModpack].filter((item) => !found.has(item));
  const files = sought.length > 0 ? await hashFiles(instance, [...unlisted.keys()]) : [];
  for (const item of sought) {
    const file = files.find(
      (each) =>
        unlisted.get(each.filePath)?.contentType === item.contentType && hasBytesOf(item, each),
    );
    if (file) follow(item, file.filePath);
  }
  const back = awayFromModpack.filter((item) => found.has(item));
  if (back.length > 0) {
    manifest.content.push(...back);
    manifest.awayFromModpack = awayFromModpack.filter((item) => !found.has(item));
  }
  return found.size;
}

/** Looks outside the content folders for missing files: modpacks may put data packs there. */
function findElsewhere(
  instance: InstanceRecord,
  sought: readonly ContentItem[],
  { content }: ContentManifest,
): Pick<ContentItem, 'filePath' | 'filename' | 'contentType'>[] {
  const known = new Set(content.map(({ filePath }) => pathKey(filePath)));
  return sought
    .filter(({ filePath }) => !contentFolderType(filePath))
    .flatMap(({ filePath, contentType }) =>
      possiblePaths(filePath)
        .filter((place) => !known.has(pathKey(place)) && isPresent(instance, { filePath: place }))
        .map((place) => ({ filePath: place, filename: path.posix.basename(place), contentType })),
    );
}

/** Some platforms tell only one of the hashes. */
function hasBytesOf({ fileHash, source }: ContentItem, { sha1, sha512 }: HashedFile): boolean {
  // A file that no platform knows is recognised only by its name. Once renamed, it is a new item.
  if (source === 'local') return false;
  return fileHash.sha512
    ? fileHash.sha512.toLowerCase() === sha512
    : fileHash.sha1?.toLowerCase() === sha1;
}
