import { createHash, type Hash } from 'node:crypto';
import { open } from 'node:fs/promises';

/** SHA-1 of a file in lower-case hex. */
export async function sha1File(file: string): Promise<string> {
  return (await hashFile(file, ['sha1'])).sha1;
}

/** Several digests from one read of a file, in lower-case hex. */
export async function hashFile<A extends 'md5' | 'sha1' | 'sha256' | 'sha512'>(
  file: string,
  algorithms: readonly A[],
): Promise<Record<A, string>> {
  const hashes = algorithms.map((algorithm): [A, Hash] => [algorithm, createHash(algorithm)]);
  await readChunks(file, (chunk) => {
    for (const [, hash] of hashes) hash.update(chunk);
  });
  const digests = hashes.map(([algorithm, hash]) => [algorithm, hash.digest('hex')]);
  return Object.fromEntries(digests) as Record<A, string>;
}

const CHUNK_BYTES = 256 * 1024;

/** Hands over a file piece by piece. A piece is only good until `use` returns. */
export async function readChunks(file: string, use: (chunk: Buffer) => void): Promise<void> {
  const handle = await open(file);
  try {
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    for (;;) {
      const { bytesRead } = await handle.read(buffer, 0, buffer.length);
      if (bytesRead === 0) return;
      use(buffer.subarray(0, bytesRead));
    }
  } finally {
    await handle.close();
  }
}
