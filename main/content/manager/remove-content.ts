/*
 * Removes items from an instance's manifest, with or without their files, singly or in bulk.
 * Single removals share one path: it takes a lock, loads the manifest, runs a deleting or empty
 * step, and saves the manifest without the item only if that step succeeded. Bulk removals hand
 * the same deletion to changeMany as a callback. Which lock to take depends on the selected items,
 * so the manifest is read once before locking and again under the lock.
 */
import { existsSync } from 'node:fs';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type {
  BulkContentResult,
  ContentSelector,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';
import { withContentLock, type Lock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { deleteWorldFolder } from '../worlds/world-folders.ts';
import { changeMany, type Change } from './bulk-change.ts';
import { itemPath } from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { findItem, resolveSelectors } from './content-selectors.ts';
import {
  changeFailure,
  INSTANCE_NOT_FOUND,
  lockForContent,
  NOT_IN_MANIFEST,
} from './content-tools.ts';

/** Deletes an item's file or world folder, and its entry in the manifest. */
export function removeContent(
  instanceId: string,
  selector: ContentSelector,
): Promise<SuccessResult> {
  return dropItem(instanceId, selector, deleteItem);
}

/** For an item whose file is gone already, or is to stay. */
export function removeFromManifestOnly(
  instanceId: string,
  selector: ContentSelector,
): Promise<SuccessResult> {
  return dropItem(instanceId, selector, async () => {});
}

export function removeContentBulk(
  instanceId: string,
  selectors: readonly ContentSelector[],
): Promise<BulkContentResult> {
  const change: Change = async (item, { instance, manifest }) => {
    await deleteItem(instance, item, manifest);
    return 'removed';
  };
  return changeMany(instanceId, selectors, change, lockFor(instanceId, selectors));
}

/**
 * Reads the manifest without a lock, only to choose one. An unknown instance has no items to
 * choose by, so it gets the plain content lock, under which dropItem then reports the missing
 * instance.
 */
function lockFor(instanceId: string, selectors: readonly ContentSelector[]): Lock {
  if (!getInstances().getInstance(instanceId)) return withContentLock;
  return lockForContent(resolveSelectors(loadContentManifest(instanceId), selectors).entries);
}

function dropItem(
  instanceId: string,
  selector: ContentSelector,
  prepare: typeof deleteItem,
): Promise<SuccessResult> {
  return lockFor(instanceId, [selector])(instanceId, async () => {
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return { success: false, error: INSTANCE_NOT_FOUND };
    const manifest = loadContentManifest(instanceId);
    const item = findItem(manifest, selector);
    if (!item) return { success: false, error: NOT_IN_MANIFEST };
    try {
      // If this throws, the function returns before saving, so the stored entry stays and the
      // removal can be tried again.
      await prepare(instance, item, manifest);
    } catch (error) {
      const reason = changeFailure(instance, error) || 'Failed to remove content';
      return { success: false, error: reason };
    }
    // Compares the objects themselves, so another entry of the same project stays.
    manifest.content = manifest.content.filter((other) => other !== item);
    saveContentManifest(instanceId, manifest);
    return { success: true };
  });
}

async function deleteItem(
  instance: InstanceRecord,
  item: ContentItem,
  { content }: ContentManifest,
): Promise<void> {
  const file = itemPath(instance, item);
  if (item.contentType === 'world') return deleteWorldFolder(file);
  if (existsSync(file)) return removeAll(file);
  // The file may have been switched off by hand: its name then ends in ".disabled".
  const filePath = pathWhen(false, item.filePath);
  // If "mods/a.jar" is missing, "mods/a.jar.disabled" is tried, but not when an entry lists that
  // path, since the file then belongs to that entry. The item itself is compared too: if its own
  // path is the switched-off one, nothing is left to delete.
  if (content.some((other) => isSamePath(other.filePath, filePath))) return;
  await removeAll(itemPath(instance, { filePath }));
}
