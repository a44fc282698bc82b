import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import { streamToFileWithRetry } from '../../base/network/stream-to-file.ts';
import { readCurseforgeManifest } from '../packs/curseforge-manifest.ts';
import { idsInAddresses, readMrpackIndex } from '../packs/mrpack-index.ts';
import type { ModpackFileRef } from './modpack-diff.ts';

/** Downloads a modpack to read what it brings, and keeps nothing of it. */
export async function fetchModpackFiles(
  address: string,
  platform: ContentPlatform,
): Promise<ModpackFileRef[]> {
  const folder = await mkdtemp(path.join(tmpdir(), 'tarnwick-pack-'));
  try {
    const file = path.join(folder, 'pack.zip');
    await streamToFileWithRetry(address, file);
    return platform === 'modrinth' ? await readMrpackFiles(file) : await readCurseforgeFiles(file);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readMrpackFiles(file: string): Promise<ModpackFileRef[]> {
  const { files } = await readMrpackIndex(file);
  return files.map(({ path: target, hashes, downloads }) => ({
    sha1: hashes.sha1,
    filename: path.posix.basename(target),
    ...idsInAddresses(downloads),
  }));
}

async function readCurseforgeFiles(file: string): Promise<ModpackFileRef[]> {
  const { files } = await readCurseforgeManifest(file);
  return files.map(({ projectID, fileID }) => ({
    projectId: String(projectID),
    versionId: String(fileID),
  }));
}
