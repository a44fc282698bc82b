import type { ByteSource } from '../files/zip-directory.ts';
import { FetchError } from './fetch-error.ts';
import { fetchWithRetry } from './fetch-with-retry.ts';
import { PLAIN_BODY } from './net-fetch.ts';

/** Reads a file where it lies, with a request for each part. Fails if its server sends no parts. */
export async function openRemoteFile(address: string): Promise<ByteSource> {
  const { size } = await fetchPart(address, 0, 0);
  return {
    size,
    async read(position, length) {
      const last = Math.min(position + length, size) - 1;
      return (await fetchPart(address, position, last)).bytes;
    },
  };
}

/** The bytes from `first` to `last`, both included, and the size of the whole file. */
async function fetchPart(
  address: string,
  first: number,
  last: number,
): Promise<{ bytes: Buffer; size: number }> {
  const headers = { ...PLAIN_BODY, range: `bytes=${first}-${last}` };
  const response = await fetchWithRetry(address, { headers });
  const sent = response.headers.get('content-range') ?? '';
  const [, part, size] = /^bytes (\d+-\d+)\/(\d+)$/.exec(sent) ?? [];
  if (response.status !== 206 || part !== `${first}-${last}`) {
    // This may be the whole file, which can have hundreds of megabytes.
    await response.discard();
    throw new FetchError('unknown', `No part of the file, but HTTP ${response.status}`);
  }
  return { bytes: await response.bytes(), size: Number(size) };
}
