import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import { TEMP_SUFFIX } from './atomic.ts';
import { renameFile } from './held-files.ts';
import { toForwardSlashes } from './safe-paths.ts';

/** A file on disk, bytes in memory or an empty folder, and the name that it gets in the archive. */
export type ZipWriteEntry =
  | { kind: 'file'; src: string; dest: string }
  | { kind: 'data'; data: Uint8Array; dest: string }
  | { kind: 'folder'; dest: string };

/** Writes a new archive. Nothing stands at the destination until it is complete. */
export async function writeZip(entries: ZipWriteEntry[], destination: string): Promise<void> {
  const temporary = destination + TEMP_SUFFIX;
  await mkdir(path.dirname(destination), { recursive: true });
  try {
    const zip = new ZipFile();
    // A source that can't be read is reported here and would leave the output waiting.
    zip.on('error', (error: Error) => (zip.outputStream as Readable).destroy(error));
    for (const entry of entries) {
      const name = toForwardSlashes(entry.dest);
      if (entry.kind === 'file') zip.addFile(entry.src, name);
      else if (entry.kind === 'folder') zip.addEmptyDirectory(name);
      else zip.addBuffer(Buffer.from(entry.data), name);
    }
    zip.end();
    await pipeline(zip.outputStream, createWriteStream(temporary));
    await renameFile(temporary, destination);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}
