/*
 * Switches content items on or off by renaming their files and updating their manifest entries to
 * match. The single toggle and the bulk change both go through switchItem, which renames first and
 * edits the entry afterwards, so a failed rename leaves the entry as it was. The toggle saves the
 * manifest itself, while the bulk change leaves the loop over the items to changeMany. Both use
 * the content lock.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type {
  BulkContentResult,
  ContentSelector,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { isSamePath } from '../../base/files/safe-paths.ts';
import { withContentLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { changeMany, type Change } from './bulk-change.ts';
import { itemPath } from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { findItem } from './content-selectors.ts';
import {
  changeFailure,
  INSTANCE_NOT_FOUND,
  log,
  NOT_IN_MANIFEST,
  type ContentTools,
} from './content-tools.ts';

export function toggleContent(
  instanceId: string,
  selector: ContentSelector,
  { now }: ContentTools,
): Promise<SuccessResult> {
  return withContentLock(instanceId, async () => {
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return { success: false, error: INSTANCE_NOT_FOUND };
    const manifest = loadContentManifest(instanceId);
    const item = findItem(manifest, selector);
    if (!item) return { success: false, error: NOT_IN_MANIFEST };
    try {
      // The new state is the opposite of what was read under the lock, so two toggles in quick
      // succession cancel out instead of both acting on the same old state.
      await switchItem(instance, item, { manifest, enabled: !item.enabled, now: now() });
    } catch (error) {
      log.warn(`Failed to switch ${item.filePath}:`, error);
      return { success: false, error: changeFailure(instance, error) };
    }
    saveContentManifest(instanceId, manifest);
    return { success: true };
  });
}

export function setContentEnabledBulk(
  instanceId: string,
  selectors: readonly ContentSelector[],
  enabled: boolean,
  { now }: ContentTools,
): Promise<BulkContentResult> {
  const change: Change = (item, { instance, manifest }) =>
    switchItem(instance, item, { manifest, enabled, now: now() });
  return changeMany(instanceId, selectors, change, withContentLock);
}

/** If the file is gone, only the entry is switched. */
async function switchItem(
  instance: InstanceRecord,
  item: ContentItem,
  { manifest, enabled, now }: { manifest: ContentManifest; enabled: boolean; now: Date },
): Promise<'changed' | 'unchanged'> {
  if (item.contentType === 'world') throw new Error('unsupported_content_type');
  // Returning early also keeps the old update time of an item that is already in the wanted state.
  if (item.enabled === enabled) return 'unchanged';
  // Switching off "mods/a.jar" gives "mods/a.jar.disabled", and switching on takes the ending
  // away. If the path already fits the wanted state, nothing is renamed and only the entry is
  // corrected.
  const filePath = pathWhen(enabled, item.filePath);
  if (filePath !== item.filePath) {
    const [from, to] = [itemPath(instance, item), itemPath(instance, { filePath })];
    const isThere = existsSync(from);
    // Checked even if the item's file is gone, since two entries would otherwise share one path.
    const isTaken = manifest.content.some((other) => isSamePath(other.filePath, filePath));
    // A rename would destroy the other copy.
    if (isTaken || (isThere && existsSync(to))) throw new Error(`${filePath} exists already`);
    if (isThere) await renameFile(from, to);
  }
  const filename = path.posix.basename(filePath);
  Object.assign(item, { enabled, filePath, filename, updatedAt: now.toISOString() });
  return 'changed';
}
