import { copyFile } from 'node:fs/promises';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { sha1File } from '../../base/files/hash.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLogger } from '../../base/log.ts';
import { claimDestination } from './destinations.ts';
import { factsOf } from './file-facts.ts';
import { DownloadTask } from './task.ts';
import { buildAssetIndexTask, buildLoggingConfigTask } from './version-tasks.ts';

const log = createLogger('Download');

type RepublishedFile = Pick<DownloadTask, 'path' | 'size' | 'expectedHash'>;

/**
 * Returns those files of a version that the game's maker republishes under the same name. Versions
 * that were installed at different times can need different files at the same path.
 */
export function republishedFiles(version: ResolvedVersion): RepublishedFile[] {
  const loggingConfig = buildLoggingConfigTask(version);
  return [buildAssetIndexTask(version), ...(loggingConfig ? [loggingConfig] : [])];
}

/** Downloads the logging configuration as a copy, which leaves that of other versions in place. */
export function buildKeptLoggingConfigTask(version: ResolvedVersion): DownloadTask | undefined {
  const file = buildLoggingConfigTask(version);
  if (!file) return undefined;
  const { url, path, size, type, sha1 } = file;
  return new DownloadTask(url, keptCopy(file) ?? path, size, type, sha1);
}

/** Where a version's file is kept while another version's file lies at its path. */
export function keptCopy({ path, expectedHash = '' }: RepublishedFile): string | undefined {
  // The hash comes from the version's JSON: a false one could contain `../`.
  return /^[0-9a-f]{40}$/.test(expectedHash) ? `${path}.${expectedHash}` : undefined;
}

/**
 * Two versions may need different files at one path. Backs up the other version's file, and puts
 * this version's back if it was backed up. Never fails: the game also starts with the other file.
 */
export async function bringBackOwnFiles(
  version: ResolvedVersion,
  signal?: AbortSignal,
): Promise<void> {
  try {
    for (const file of republishedFiles(version)) {
      // Usually the right file is there. Then there is no need to wait until the path is free.
      if ((await hashOf(file.path)) === file.expectedHash) continue;
      await claimDestination(file.path, signal, () => exchange(file));
    }
  } catch (error) {
    log.warn(`Failed to bring back the files of ${version.id}:`, errorMessage(error));
  }
}

async function exchange(file: RepublishedFile): Promise<void> {
  const { path, expectedHash } = file;
  const other = await hashOf(path);
  if (other) await copy(path, `${path}.${other}`);
  const own = keptCopy(file);
  if (own && (await hashOf(own)) === expectedHash) await copy(own, path);
}

async function hashOf(file: string): Promise<string | undefined> {
  return (await factsOf(file)) && sha1File(file);
}

function copy(source: string, target: string): Promise<void> {
  return replaceFile(target, (temporary) => copyFile(source, temporary));
}
