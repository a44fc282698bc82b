import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { AssetIndexReference } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { sha1Of } from '../../base/files/hash.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLogger } from '../../base/log.ts';
import { MismatchError } from '../../base/network/fetch-error.ts';
import { fetchBytes } from '../../base/network/fetch-with-retry.ts';
import { claimDestination } from './destinations.ts';

const log = createLogger('Download');

/** The sounds, texts and pictures that a version uses, by name. */
export interface AssetIndex {
  objects: Record<string, { hash: string; size: number }>;
  /** Set for old versions: they look for assets by name, not by hash. */
  virtual?: boolean;
  map_to_resources?: boolean;
}

/** The index on disk when it is the right one; otherwise a new copy, which is also stored. */
export async function loadOrFetchAssetIndex(
  file: string,
  { url, sha1, size }: AssetIndexReference,
  signal?: AbortSignal,
): Promise<AssetIndex> {
  // Version descriptions of other launchers may name neither size nor hash.
  const isRight = (bytes: Buffer): boolean =>
    (!size || bytes.length === size) && (!sha1 || sha1Of(bytes) === sha1.toLowerCase());
  const stored = await readFile(file)
    .then((bytes) => (isRight(bytes) ? parseAssetIndex(bytes, file) : undefined))
    // A missing or damaged index is fetched.
    .catch(() => undefined);
  if (stored) return stored;

  const fetched = await fetchBytes(url, signal && { signal });
  const index = parseAssetIndex(fetched, url);
  if (sha1 && !isRight(fetched)) {
    throw new MismatchError('Hash', sha1, `${sha1Of(fetched)} from ${url}`);
  }
  await claimDestination(file, signal, () => store(file, fetched));
  return index;
}

function parseAssetIndex(bytes: Buffer, source: string): AssetIndex {
  const index: unknown = JSON.parse(bytes.toString('utf8'));
  if (!isJsonObject(index) || !isJsonObject(index.objects)) {
    throw new Error(`Not an asset index: ${source}`);
  }
  return index as unknown as AssetIndex;
}

async function store(file: string, bytes: Buffer): Promise<void> {
  try {
    await mkdir(path.dirname(file), { recursive: true });
    await replaceFile(file, (temporary) => writeFile(temporary, bytes));
  } catch (error) {
    log.warn(`Failed to persist refreshed asset index ${file}:`, errorMessage(error));
  }
}
