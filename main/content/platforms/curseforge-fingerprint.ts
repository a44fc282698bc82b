import { readFile, stat } from 'node:fs/promises';
import { Digests, readChunks } from '../../base/files/hash.ts';
import { sameSizeAndMtime, type FileFacts } from '../../base/files/versioned-cache.ts';

/** Up to this size a file is read once into memory; a larger one is read twice. */
const IN_MEMORY_BYTES = 64 * 1024 * 1024;

export interface IdentifyingHashes {
  sha1: string;
  sha512: string;
  /** Unsigned, 32 bits. */
  fingerprint: number;
}

/** Returns the hashes by which Modrinth and CurseForge recognise a file. */
export async function hashFileForIdentification(
  file: string,
  threshold = IN_MEMORY_BYTES,
): Promise<IdentifyingHashes> {
  const digests = new Digests(['sha1', 'sha512']);
  const fingerprint = await fingerprintFile(file, threshold, (chunk) => digests.update(chunk));
  return { ...digests.hex(), fingerprint };
}

/** The number by which CurseForge knows a file; blanks and line ends don't count. */
export function curseforgeFingerprintBuffer(bytes: Uint8Array): number {
  return fingerprintOwnBytes(Buffer.from(bytes));
}

const known = new Map<string, FileFacts & { fingerprint: number }>();

/** Remembers the result until the file changes. */
export async function curseforgeFingerprintCached(file: string): Promise<number> {
  const { size, mtimeMs } = await stat(file);
  const entry = known.get(file);
  if (entry && sameSizeAndMtime(entry, { size, mtimeMs })) return entry.fingerprint;
  const fingerprint = await fingerprintFile(file, IN_MEMORY_BYTES, () => {});
  known.set(file, { size, mtimeMs, fingerprint });
  return fingerprint;
}

/** `see` gets every byte of the file once. */
async function fingerprintFile(
  file: string,
  threshold: number,
  see: (chunk: Buffer) => void,
): Promise<number> {
  if ((await stat(file)).size <= threshold) {
    const bytes = await readFile(file);
    see(bytes);
    return fingerprintOwnBytes(bytes);
  }
  // The hash depends on the number of bytes without white space, so they are counted first.
  let count = 0;
  await readChunks(file, (chunk) => {
    see(chunk);
    count += dropWhiteSpace(chunk).length;
  });
  const hash = new MurmurHash2(count);
  await readChunks(file, (chunk) => hash.update(dropWhiteSpace(chunk)));
  return hash.digest();
}

/** Changes the bytes. */
function fingerprintOwnBytes(bytes: Buffer): number {
  const kept = dropWhiteSpace(bytes);
  const hash = new MurmurHash2(kept.length);
  hash.update(kept);
  return hash.digest();
}

/** Line ends and blanks are 0, all other bytes 1. */
const COUNTS = new Uint8Array(256).fill(1);
for (const byte of [9, 10, 13, 32]) COUNTS[byte] = 0;

/** Moves the bytes that count to the front and returns them. */
function dropWhiteSpace(bytes: Buffer): Buffer {
  let kept = 0;
  // An `if` would be slow here: in compressed files, the processor can't predict its outcome.
  for (let i = 0; i < bytes.length; i++) {
    const byte = bytes[i]!;
    bytes[kept] = byte;
    kept += COUNTS[byte]!;
  }
  return bytes.subarray(0, kept);
}

const SEED = 1;
const FACTOR = 0x5bd1e995;

/** MurmurHash2 of 32 bits over bytes that come in pieces. */
class MurmurHash2 {
  #hash: number;
  /** Bytes that did not fill a word yet. */
  #rest = Buffer.alloc(0);

  constructor(length: number) {
    this.#hash = SEED ^ length;
  }

  update(bytes: Buffer): void {
    let start = 0;
    if (this.#rest.length > 0) {
      start = 4 - this.#rest.length;
      this.#rest = Buffer.concat([this.#rest, bytes.subarray(0, start)]);
      if (this.#rest.length < 4) return;
      this.#hash = mixWords(this.#hash, this.#rest);
    }
    const end = bytes.length - ((bytes.length - start) % 4);
    this.#hash = mixWords(this.#hash, bytes.subarray(start, end));
    this.#rest = Buffer.from(bytes.subarray(end));
  }

  digest(): number {
    let hash = this.#hash;
    const [first, second = 0, third = 0] = this.#rest;
    if (first !== undefined) {
      hash = Math.imul(hash ^ (third << 16) ^ (second << 8) ^ first, FACTOR);
    }
    hash = Math.imul(hash ^ (hash >>> 13), FACTOR);
    return (hash ^ (hash >>> 15)) >>> 0;
  }
}

/** This is not a method of the class, since it runs faster outside. */
function mixWords(hash: number, bytes: Buffer): number {
  for (let i = 0; i < bytes.length; i += 4) {
    const word = bytes[i]! | (bytes[i + 1]! << 8) | (bytes[i + 2]! << 16) | (bytes[i + 3]! << 24);
    const mixed = Math.imul(word, FACTOR);
    hash = Math.imul(hash, FACTOR) ^ Math.imul(mixed ^ (mixed >>> 24), FACTOR);
  }
  return hash;
}
