import { existsSync } from 'node:fs';
import { mkdir, open, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { deflateRaw, deflateRawSync, type ZlibOptions } from 'node:zlib';
import { flushOpenFile } from './flush.ts';
import { replaceFile } from './replace-file.ts';
import { toForwardSlashes } from './safe-paths.ts';
import { ZipWriter, type PackedBytes, type PackedEntry } from './zip-writer.ts';

/** A file on disk, bytes in memory or an empty folder, and the name that it gets in the archive. */
export type ZipWriteEntry =
  | { kind: 'file'; src: string; dest: string }
  | { kind: 'data'; data: Uint8Array; dest: string }
  | { kind: 'folder'; dest: string };

/** How many entries are read and packed at the same time. They are written in their order. */
const AHEAD = 16;
/** A larger file is packed piece by piece when its turn comes. */
const AT_ONCE_BYTES = 4 * 1024 * 1024;
/** Fewer bytes are packed in this thread: handing them to another would take longer. */
const PACK_HERE_BYTES = 16 * 1024;

/** Writes a new archive. The destination changes only when the archive is safe on its disk. */
export async function writeZip(
  entries: readonly ZipWriteEntry[],
  destination: string,
): Promise<void> {
  const folder = path.dirname(destination);
  // Windows refuses `mkdir` on a drive's root, such as that of a USB stick.
  if (!existsSync(folder)) await mkdir(folder, { recursive: true });
  await replaceFile(destination, async (temporary) => {
    await using file = await open(temporary, 'w');
    const writer = new ZipWriter(file);
    const packing: Promise<PackedEntry>[] = [];
    let next = 0;
    while (next < entries.length || packing.length > 0) {
      while (next < entries.length && packing.length < AHEAD) {
        const packed = pack(entries[next++]!);
        // `packed` is awaited only at its turn. Until then, a failure must not count as unhandled.
        packed.catch(() => {});
        packing.push(packed);
      }
      await writer.add(await packing.shift()!);
    }
    await writer.end();
    await flushOpenFile(file);
  });
}

async function pack(entry: ZipWriteEntry): Promise<PackedEntry> {
  const name = toForwardSlashes(entry.dest);
  if (entry.kind === 'folder') return { name: `${name.replace(/\/$/, '')}/`, bytes: EMPTY };
  if (entry.kind === 'data') return { name, ...(await deflate(entry.data)) };
  const { size, mode } = await stat(entry.src);
  const isExecutable = (mode & 0o100) !== 0;
  if (size > AT_ONCE_BYTES) return { name, isExecutable, file: entry.src, size };
  return { name, isExecutable, ...(await deflate(await readFile(entry.src))) };
}

const EMPTY = Buffer.alloc(0);

const deflateElsewhere = promisify<Uint8Array, ZlibOptions, Buffer>(deflateRaw);

/** Leaves `packed` out if packing doesn't make the bytes smaller. */
async function deflate(bytes: Uint8Array): Promise<Omit<PackedBytes, 'name'>> {
  // One buffer holds the result: allocating several takes longer than packing a small file.
  const options = { chunkSize: bytes.length + 64 };
  const packed =
    bytes.length <= PACK_HERE_BYTES
      ? deflateRawSync(bytes, options)
      : await deflateElsewhere(bytes, options);
  return packed.length < bytes.length ? { bytes, packed } : { bytes };
}
