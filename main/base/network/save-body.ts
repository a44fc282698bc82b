import { mkdir, open, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { errorCode } from '../errors.ts';
import { flushOpenFile } from '../files/flush.ts';
import { createLimiter } from '../limiter.ts';

/** Most files of the game are smaller, and reach the disk with one write. */
const GATHER_BYTES = 512 * 1024;

/** Node.js has four threads for files and names of servers. Slow drives may not block them all. */
const flushing = createLimiter(2);

export interface SaveOptions {
  /** Whether to append to the file or to start it anew. */
  flags: 'a' | 'w';
  /** Permissions of a new file. */
  mode: number | undefined;
  /** Whether the file may still be in memory alone afterwards. */
  mayBeLost?: boolean | undefined;
  onChunk: (chunk: Buffer) => void;
}

/**
 * Writes the body of an answer to a file, whose folder need not exist. When the body breaks off,
 * the file holds all that arrived.
 */
export async function saveBody(
  body: Readable,
  target: string,
  { flags, mode, mayBeLost, onChunk }: SaveOptions,
): Promise<void> {
  let file: FileHandle | undefined;
  let gathered: Buffer[] = [];
  let bytes = 0;
  const write = async (): Promise<void> => {
    const [pieces, length] = [gathered, bytes];
    gathered = [];
    bytes = 0;
    file ??= await openInNewFolder(target, flags, mode);
    const { bytesWritten } = await file.writev(pieces);
    // When the disk fills up, `writev` only writes a part. Writing the rest then gives the error.
    if (bytesWritten < length) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
  };
  try {
    try {
      for await (const chunk of body as AsyncIterable<Buffer>) {
        onChunk(chunk);
        gathered.push(chunk);
        bytes += chunk.length;
        if (bytes >= GATHER_BYTES) await write();
      }
    } finally {
      await write();
    }
    if (!mayBeLost) await flushSaved(file!, target);
  } finally {
    await file?.close();
  }
}

/** Deletes the file if the drive has lost a part: memory would still show a later attempt the whole. */
async function flushSaved(file: FileHandle, target: string): Promise<void> {
  try {
    await flushing(() => flushOpenFile(file));
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  }
}

/** Makes the folder only when it turns out to be missing, which is rare. */
async function openInNewFolder(
  file: string,
  flags: string,
  mode: number | undefined,
): Promise<FileHandle> {
  try {
    return await open(file, flags, mode);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    await mkdir(path.dirname(file), { recursive: true });
    return open(file, flags, mode);
  }
}
