/*
 * Turns installed items into the descriptions by which a platform client looks for updates. Items
 * of another source are dropped, and the loaders come from the instance or, for some mods, from
 * the item itself. For CurseForge a fingerprint of the file's bytes is added, which may mean
 * reading the file, so the work is limited and known fingerprints are reused.
 */
import { stat } from 'node:fs/promises';
import type { ContentItem, ContentPlatform } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { sameSizeAndMtime } from '../../base/files/versioned-cache.ts';
import { createLimiter } from '../../base/limiter.ts';
import { hashCache } from '../manager/content-caches.ts';
import { itemPath } from '../manager/content-folders.ts';
import { curseforgeFingerprintCached } from '../platforms/curseforge-fingerprint.ts';
import { instanceContentLoaders, loadersForItem } from '../platforms/instance-loaders.ts';
import type { UpdateCandidate } from '../platforms/platform-client.ts';
import { log } from './update-tools.ts';

/**
 * Bounds how many files are examined together, however many mods an instance has.
 */
const FILES_AT_ONCE = 4;

/** Describes the items that came from a platform, so that it can look for newer versions. */
export async function updateCandidates(
  instance: InstanceRecord,
  items: readonly ContentItem[],
  platform: ContentPlatform,
): Promise<UpdateCandidate[]> {
  const instanceLoaders = instanceContentLoaders(instance);
  const candidates = items
    .filter(({ source }) => source === platform)
    .map((item) => toCandidate(item, instanceLoaders));
  return platform === 'modrinth' ? candidates : withFingerprints(instance, candidates);
}

/**
 * The file path serves as the key, and `withFingerprints` uses it again to find the file and its
 * stored hashes. Hashes that the item lacks are left out instead of being set to undefined.
 */
function toCandidate(item: ContentItem, instanceLoaders: string[]): UpdateCandidate {
  const { filePath, projectId, versionId, contentType, source, fileHash } = item;
  const loaders = loadersForItem(contentType, instanceLoaders, source);
  return {
    key: filePath,
    projectId,
    currentVersionId: versionId,
    // A custom client doesn't tell its loader: updates must then be for the installed file's loaders.
    loaders: contentType === 'mod' && loaders.length === 0 ? item.loaders : loaders,
    ...(fileHash.sha1 && { sha1: fileHash.sha1 }),
    ...(fileHash.sha512 && { sha512: fileHash.sha512 }),
  };
}

/** Adds CurseForge's fingerprints. Items whose file can't be read are left out. */
async function withFingerprints(
  instance: InstanceRecord,
  candidates: readonly UpdateCandidate[],
): Promise<UpdateCandidate[]> {
  const known = hashCache.load(instance.id);
  const limit = createLimiter(FILES_AT_ONCE);
  const read = candidates.map((candidate) =>
    limit(async () => {
      try {
        const file = itemPath(instance, { filePath: candidate.key });
        const entry = known[candidate.key];
        // A stored fingerprint counts only while size and modification time are unchanged. `stat`
        // fails for a missing file, which leads to the `catch` and leaves the item out.
        const isKnown = entry && sameSizeAndMtime(entry, await stat(file));
        const fingerprint = isKnown ? entry.fingerprint : await curseforgeFingerprintCached(file);
        return [{ ...candidate, fingerprint }];
      } catch (error) {
        log.debug(`No fingerprint of ${candidate.key}:`, errorMessage(error));
        return [];
      }
    }),
  );
  // Each task gives a list of one or none, so `flat` drops the failures and keeps the order: [[a],
  // [], [c]] becomes [a, c].
  return (await Promise.all(read)).flat();
}
