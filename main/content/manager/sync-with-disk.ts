/*
 * Compares an instance's manifest with its files on disk, and settles single differences. Two
 * scans only report: one tells what is missing or unlisted, the other identifies the files in the
 * content folders whether listed or not. Two repairs change something: one installs an item's
 * recorded version again, the other takes an unlisted file into the manifest. The scans take no
 * lock, so their answers may be outdated when a repair starts, and each repair looks up the
 * instance under a lock of its own.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import type {
  ContentScanResult,
  ContentSelector,
  DiskSyncResult,
  FileIdentity,
  InstallContentResult,
  ScannedFile,
} from '../../../bridge/records/content-changes.ts';
import { hashFile } from '../../base/files/hash.ts';
import { isSamePath, safeJoinInside } from '../../base/files/safe-paths.ts';
import { withArrivalsLock, withContentLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { contentTypeFromPath, isPresent } from './content-folders.ts';
import {
  emptyContentManifest,
  loadContentManifest,
  saveContentManifest,
} from './content-manifest.ts';
import { findItem } from './content-selectors.ts';
import {
  INSTANCE_NOT_FOUND,
  lockForContent,
  log,
  NOT_IN_MANIFEST,
  type ContentTools,
} from './content-tools.ts';
import { newFoundItem } from './found-item.ts';
import { identifyFilesByHash } from './identify-files.ts';
import { failed, installFile } from './install-file.ts';
import { scanRawUnmanagedFiles } from './unmanaged-files.ts';

/** How the manifest and the files on disk differ. Changes neither. */
export async function syncWithDisk(
  instanceId: string,
  tools: ContentTools,
): Promise<DiskSyncResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return { missingContent: [], unmanagedContent: [] };
  const manifest = loadContentManifest(instanceId);
  const missing = manifest.content.filter((item) => !isPresent(instance, item));
  const unmanaged = await scanRawUnmanagedFiles(instance, manifest);
  const paths = unmanaged.map(({ filePath }) => filePath);
  const files = await identifyFilesByHash(instance, paths, tools);
  // An item counts as recoverable if its entry names a version and a source. No platform is asked
  // whether it still offers that version, so a reinstall can fail even so. Unlisted files that
  // weren't identified stay in the result, with "identified" undefined.
  return {
    missingContent: missing.map((content) => ({
      content,
      recoverable: Boolean(content.versionId && content.source),
    })),
    unmanagedContent: unmanaged.map((file) => ({
      ...file,
      identified: files.get(file.filePath)?.identified,
    })),
  };
}

/** Identifies all files in the content folders, even those that the manifest lists. */
export async function scanAndIdentifyContent(
  instanceId: string,
  tools: ContentTools,
): Promise<ContentScanResult> {
  const result: ContentScanResult = { identified: [], unidentified: [] };
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return result;
  // With an empty manifest no path counts as known, so the scan leaves out no file for being
  // listed.
  const found = await scanRawUnmanagedFiles(instance, emptyContentManifest());
  const paths = found.map(({ filePath }) => filePath);
  const files = await identifyFilesByHash(instance, paths, tools);
  for (const { filename, filePath, contentType } of found) {
    const file: ScannedFile = { filename, filePath, contentType };
    const identity = files.get(filePath)?.identified;
    if (identity) {
      const { projectId: id, name, source } = identity;
      result.identified.push({ ...file, project: { id, name }, source });
    } else result.unidentified.push(file);
  }
  return result;
}

/** Downloads the recorded version of an item again. */
export async function reinstallMissingContent(
  instanceId: string,
  selector: ContentSelector,
  tools: ContentTools,
): Promise<InstallContentResult> {
  if (!getInstances().getInstance(instanceId)) return failed(INSTANCE_NOT_FOUND);
  const item = findItem(loadContentManifest(instanceId), selector);
  if (!item) return failed(NOT_IN_MANIFEST);
  // A source that isn't a platform, such as "local", has no client that could be asked for the
  // version.
  if (!isContentPlatform(item.source)) return failed('Version not found on source platform');
  const client = tools.platforms[item.source];
  // Both requests run side by side and before any lock is taken, so a slow platform doesn't hold
  // up other changes to the instance.
  const [version, project] = await Promise.all([
    client.findVersion(item.versionId),
    client.findProject(item.projectId),
  ]);
  if (!version) return failed('Version not found on source platform');
  if (!project) return failed('Project not found on source platform');
  const { contentType, origin, filePath } = item;
  // Type, origin and path come from the entry and not from the platform's answer, so an item that
  // came with a modpack is still passed on as the modpack's.
  const wanted = { project, version, contentType, origin, filePath, isRepair: true };
  // The instance is looked up again because it may have been removed while the platforms were
  // answering. The lock for the item's content isn't taken here but handed to installFile, inside
  // the arrivals lock.
  return withArrivalsLock(instanceId, () => {
    const instance = getInstances().getInstance(instanceId);
    return instance
      ? installFile(instance, wanted, tools, lockForContent([item]))
      : failed(INSTANCE_NOT_FOUND);
  });
}

/** Adds a file on disk to the manifest. Returns whether the manifest lists it now. */
export function addUnmanagedToManifest(
  instanceId: string,
  filePath: string,
  identity: FileIdentity,
  { now }: ContentTools,
): Promise<boolean> {
  return withContentLock(instanceId, async () => {
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return false;
    const manifest = loadContentManifest(instanceId);
    // A file that is listed already counts as success. Its entry stays as it is, and the given
    // identity is ignored.
    if (manifest.content.some((item) => isSamePath(item.filePath, filePath))) return true;
    // Whatever fails in here, such as a file that has vanished, ends in false before the save, so
    // the stored manifest stays unchanged.
    try {
      const file = safeJoinInside(instance.directory, filePath);
      const { size } = await stat(file);
      const hashes = await hashFile(file, ['sha1', 'sha512']);
      // Paths in the manifest use forward slashes on every system, hence the posix variant:
      // "mods/a.jar" gives "a.jar".
      const found = {
        filePath,
        filename: path.posix.basename(filePath),
        size,
        contentType: contentTypeFromPath(filePath),
      };
      manifest.content.push(newFoundItem(found, { hashes, identity, now: now() }));
    } catch (error) {
      log.warn(`Failed to take ${filePath} into the manifest:`, error);
      return false;
    }
    saveContentManifest(instanceId, manifest);
    return true;
  });
}
