/*
 * Lists the files that a modpack's archive names in its index. The reader for the platform first
 * gets the remote file; if opening or reading that fails, the same reader gets a complete copy in
 * a temporary folder. Either way the result is a list of references for `diffModpackFiles`, which
 * compares them with the installed items.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import type { ZipSource } from '../../base/files/zip-archive.ts';
import { openRemoteFile } from '../../base/network/remote-file.ts';
import { streamToFileWithRetry } from '../../base/network/stream-to-file.ts';
import { readCurseforgeManifest } from '../packs/curseforge-manifest.ts';
import { idsInAddresses, readMrpackIndex } from '../packs/mrpack-index.ts';
import type { ModpackFileRef } from './modpack-diff.ts';
import { log } from './update-tools.ts';

/**
 * Reads what a modpack brings, if possible without downloading its archive: that may have hundreds
 * of megabytes, and the player waits for the list. Nothing of the archive is kept.
 */
export async function fetchModpackFiles(
  address: string,
  platform: ContentPlatform,
): Promise<ModpackFileRef[]> {
  const read = platform === 'modrinth' ? readMrpackFiles : readCurseforgeFiles;
  try {
    // Without the inner `await`, a failure while reading would leave this `try` and skip the
    // fallback below.
    return await read(await openRemoteFile(address));
  } catch (error) {
    log.debug(`Can't read ${address} by parts, downloading all of it:`, errorMessage(error));
  }
  const folder = await mkdtemp(path.join(tmpdir(), 'tarnwick-pack-'));
  try {
    const file = path.join(folder, 'pack.zip');
    await streamToFileWithRetry(address, file);
    // The `await` also makes `finally` wait: otherwise the folder would be deleted while the
    // archive is still being read.
    return await read(file);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readMrpackFiles(file: ZipSource): Promise<ModpackFileRef[]> {
  const { files } = await readMrpackIndex(file);
  return files.map(({ path: target, hashes, downloads }) => ({
    sha1: hashes.sha1,
    filename: path.posix.basename(target),
    ...idsInAddresses(downloads),
  }));
}

async function readCurseforgeFiles(file: ZipSource): Promise<ModpackFileRef[]> {
  const { files } = await readCurseforgeManifest(file);
  // The diff compares ids strictly and as `Map` keys, where 12 and '12' differ, so they become
  // strings.
  return files.map(({ projectID, fileID }) => ({
    projectId: String(projectID),
    versionId: String(fileID),
  }));
}
