import type { ContentItem, ContentManifest, ModpackLink } from '../../../bridge/records/content.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { withContentLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { contentKey } from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import type { ContentTools } from './content-tools.ts';
import { isFoundItem } from './found-item.ts';

/**
 * Tells whether an item came with the modpack. A file from the pack's overrides no longer counts
 * once the player has installed another version in its place.
 */
export function modpackItems({ modpackLink }: ContentManifest): (item: ContentItem) => boolean {
  const held = new Set(modpackLink?.overrideFiles?.map(toForwardSlashes).map(contentKey));
  return (item) =>
    item.origin === 'modpack' || (held.has(contentKey(item.filePath)) && isFoundItem(item));
}

/** Ends the instance's link to its modpack. All that the pack brought stays. */
export async function unlinkModpack(instanceId: string, { now }: ContentTools): Promise<boolean> {
  const time = now().toISOString();
  const isDone = await changeLink(instanceId, {
    status: 'unlinked',
    unlinkedAt: time,
    updatedAt: time,
  });
  if (isDone) getInstances().updateInstance(instanceId, { modpackInfo: undefined });
  return isDone;
}

/** `locked` means that the player wants no reminder of the modpack update available now. */
export function setModpackLocked(
  instanceId: string,
  locked: boolean,
  { now }: ContentTools,
): Promise<boolean> {
  return changeLink(instanceId, { locked, updatedAt: now().toISOString() });
}

export function setModpackVersionDatePublished(
  instanceId: string,
  versionDatePublished: string,
): Promise<boolean> {
  return changeLink(instanceId, { versionDatePublished });
}

/** Returns whether there is a link to change. */
function changeLink(instanceId: string, change: Partial<ModpackLink>): Promise<boolean> {
  return withContentLock(instanceId, () => {
    if (!getInstances().getInstance(instanceId)) return false;
    const manifest = loadContentManifest(instanceId);
    if (!manifest.modpackLink) return false;
    Object.assign(manifest.modpackLink, change);
    saveContentManifest(instanceId, manifest);
    return true;
  });
}
