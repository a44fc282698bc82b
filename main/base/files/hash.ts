import { createHash, type Hash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { statusOf } from './status.ts';

export type HashAlgorithm = 'md5' | 'sha1' | 'sha256' | 'sha512';

/** One digest of a file, in lower-case hex. */
export async function fileDigest(file: string, algorithm: HashAlgorithm): Promise<string> {
  return (await hashFile(file, [algorithm]))[algorithm];
}

export function sha1File(file: string): Promise<string> {
  return fileDigest(file, 'sha1');
}

export function sha1Of(bytes: Uint8Array): string {
  return createHash('sha1').update(bytes).digest('hex');
}

/** Whether both files are there and equal. */
export async function haveSameBytes(a: string, b: string): Promise<boolean> {
  const [first, second] = await Promise.all([statusOf(a), statusOf(b)]);
  if (!first?.isFile() || !second?.isFile() || first.size !== second.size) return false;
  return (await sha1File(a)) === (await sha1File(b));
}

/** Several digests from one read of a file, in lower-case hex. */
export async function hashFile<A extends HashAlgorithm>(
  file: string,
  algorithms: readonly A[],
): Promise<Record<A, string>> {
  const digests = new Digests(algorithms);
  await readChunks(file, (chunk) => digests.update(chunk));
  return digests.hex();
}

export class Digests<A extends HashAlgorithm> {
  readonly #hashes: [A, Hash][];

  constructor(algorithms: readonly A[]) {
    this.#hashes = algorithms.map((algorithm) => [algorithm, createHash(algorithm)]);
  }

  update(chunk: Uint8Array): void {
    for (const [, hash] of this.#hashes) hash.update(chunk);
  }

  /** Returns the digests in lower-case hex. No bytes can be added afterwards. */
  hex(): Record<A, string> {
    const digests = this.#hashes.map(([algorithm, hash]) => [algorithm, hash.digest('hex')]);
    return Object.fromEntries(digests) as Record<A, string>;
  }
}

const CHUNK_BYTES = 128 * 1024;
/** Buffers for reuse: to make one takes longer than to read a small file. */
const spareBuffers: Buffer[] = [];

/** Hands over a file piece by piece. A piece is only good until `use` returns. */
export async function readChunks(file: string, use: (chunk: Buffer) => void): Promise<void> {
  const handle = await open(file);
  const buffer = spareBuffers.pop() ?? Buffer.allocUnsafeSlow(CHUNK_BYTES);
  try {
    for (;;) {
      const { bytesRead } = await handle.read(buffer, 0, CHUNK_BYTES);
      if (bytesRead === 0) return;
      use(buffer.subarray(0, bytesRead));
    }
  } finally {
    spareBuffers.push(buffer);
    await handle.close();
  }
}
