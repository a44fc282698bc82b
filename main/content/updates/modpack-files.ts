import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { ContentPlatform } from '../../../bridge/records/content.ts';
import { streamToFileWithRetry } from '../../base/network/stream-to-file.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { readCurseforgeManifest } from '../packs/curseforge-manifest.ts';
import { readMrpackIndex } from '../packs/mrpack-index.ts';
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
    ...idsIn(downloads),
  }));
}

async function readCurseforgeFiles(file: string): Promise<ModpackFileRef[]> {
  const { files } = await readCurseforgeManifest(file);
  return files.map(({ projectID, fileID }) => ({
    projectId: String(projectID),
    versionId: String(fileID),
  }));
}

/** Modrinth's addresses of files hold the ids of their project and version. */
function idsIn(addresses: readonly string[]): Pick<ModpackFileRef, 'projectId' | 'versionId'> {
  const { host } = new URL(endpointTable.MODRINTH_CDN_BASE);
  for (const address of addresses) {
    const url = URL.parse(address);
    const ids = url?.host === host && /^\/data\/([^/]+)\/versions\/([^/]+)\//.exec(url.pathname);
    if (ids) return { projectId: ids[1]!, versionId: ids[2]! };
  }
  return {};
}
