import { stat } from 'node:fs/promises';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { fileDigest } from '../../base/files/hash.ts';
import { isHeld } from '../../base/files/held-files.ts';
import { isWholeZip } from '../../base/files/zip-read.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { isPresent, itemPath } from './content-folders.ts';
import { newFoundItem } from './found-item.ts';
import { hashFiles } from './identify-files.ts';
import { modpackItems } from './modpack-link.ts';

/** Whether an item belongs to a linked modpack, so that it must stay as the pack brought it. */
export function isPackLed(item: ContentItem, manifest: ContentManifest): boolean {
  return manifest.modpackLink?.status === 'linked' && modpackItems(manifest)(item);
}

/** Whether an item is the player's own work by now, which no update or repair may replace. */
export async function isPlayersWork(
  instance: InstanceRecord,
  item: ContentItem,
  manifest: ContentManifest,
): Promise<boolean> {
  return !isPackLed(item, manifest) && isEdited(instance, item);
}

/**
 * Whether an installed file was edited, not damaged. An edited file is kept beside its update.
 * False for mods: the game refuses two copies of a mod, and a changed jar may be infected.
 */
export async function isEdited(instance: InstanceRecord, item: ContentItem): Promise<boolean> {
  if (item.contentType === 'mod' || item.contentType === 'world') return false;
  if (!isPresent(instance, item)) return false;
  try {
    return (
      !(await hasInstalledBytes(instance, item)) && (await isWholeZip(itemPath(instance, item)))
    );
  } catch (error) {
    // On Windows another program may just have the file open. Otherwise an unreadable file is damaged.
    if (platformInfo.isWindows && isHeld(error)) throw error;
    return false;
  }
}

/** Returns a new manifest entry for an edited file, which no platform knows any longer. */
export async function listAsOwn(
  instance: InstanceRecord,
  item: ContentItem,
  now: Date,
): Promise<ContentItem> {
  const { size } = await stat(itemPath(instance, item));
  const [hashes] = await hashFiles(instance, [item.filePath]);
  return newFoundItem({ ...item, size }, { hashes, identity: undefined, now });
}

/** Whether the file, read anew, has its stored hash. True for items without one, such as worlds. */
export async function hasInstalledBytes(
  instance: InstanceRecord,
  item: ContentItem,
): Promise<boolean> {
  // CurseForge tells no SHA-512.
  const algorithm = item.fileHash.sha512 ? 'sha512' : 'sha1';
  const expected = item.fileHash[algorithm]?.toLowerCase();
  return !expected || (await fileDigest(itemPath(instance, item), algorithm)) === expected;
}
