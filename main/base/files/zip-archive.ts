import { open, type FileHandle } from 'node:fs/promises';
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { crc32, createInflateRaw, inflateRaw, inflateRawSync } from 'node:zlib';
import { readZipDirectory, type ByteSource, type ZipRecord } from './zip-directory.ts';
import { DEFLATED, ENTRY_HEADER, ENTRY_HEADER_BYTES, STORED } from './zip-format.ts';

/** A ZIP archive: the path of a file, its bytes, or what reads them from elsewhere. */
export type ZipSource = string | Uint8Array | ByteSource;

/** Room for the extra field between an entry's header and data, so that one read brings it all. */
const EXTRA_FIELD_BYTES = 256;
/** A smaller entry is inflated faster than another thread could take it over. */
const INFLATE_AT_ONCE_BYTES = 64 * 1024;
const CHUNK_BYTES = 256 * 1024;
/** The limit for `read`: an entry of a small archive may unpack to more than the memory holds. */
const LARGEST_IN_MEMORY_BYTES = 256 * 1024 * 1024;

/** An open archive. The directory is in memory, the entries are read when asked for. */
export class ZipArchive implements AsyncDisposable {
  readonly entries: readonly ZipRecord[];
  readonly #bytes: ByteSource;
  readonly #handle: FileHandle | undefined;

  private constructor(entries: ZipRecord[], bytes: ByteSource, handle?: FileHandle) {
    this.entries = entries;
    this.#bytes = bytes;
    this.#handle = handle;
  }

  static async open(source: ZipSource): Promise<ZipArchive> {
    if (typeof source !== 'string') {
      const bytes = source instanceof Uint8Array ? memoryBytes(source) : source;
      return new ZipArchive(await readZipDirectory(bytes), bytes);
    }
    const handle = await open(source);
    try {
      const bytes = await fileBytes(handle);
      return new ZipArchive(await readZipDirectory(bytes), bytes, handle);
    } catch (error) {
      await handle.close();
      throw error;
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#handle?.close();
  }

  /** The first file of that name. */
  find(name: string): ZipRecord | undefined {
    return this.entries.find((entry) => entry.name === name && !entry.isDirectory);
  }

  /**
   * The bytes of an entry; a folder has none. Fails for very large entries: use `pipe`. Ignores the
   * checksum, as Java does: some jars have wrong ones, and run.
   */
  async read(entry: ZipRecord): Promise<Buffer> {
    if (entry.isDirectory) return Buffer.alloc(0);
    if (entry.uncompressedSize > LARGEST_IN_MEMORY_BYTES) {
      throw new Error(`The archive entry is too large to be read at once: ${entry.storedName}`);
    }
    const data = await this.#readData(entry);
    // A copy, since a view of these bytes would keep the whole archive in memory.
    const bytes = entry.method === STORED ? Buffer.from(data) : await inflate(entry, data);
    if (bytes.length !== entry.uncompressedSize) throw damaged(entry);
    return bytes;
  }

  /** Like `read`, but fails if the checksum is wrong. */
  async readChecked(entry: ZipRecord): Promise<Buffer> {
    const bytes = await this.read(entry);
    if (crc32(bytes) !== entry.crc) throw damaged(entry);
    return bytes;
  }

  /** Unpacks an entry of any size into a stream. Fails if the checksum is wrong. */
  async pipe(entry: ZipRecord, target: Writable): Promise<void> {
    const chunks = Readable.from(this.#chunks(entry));
    const checked = (bytes: AsyncIterable<Buffer>): AsyncIterable<Buffer> =>
      checkData(entry, bytes);
    if (entry.method === STORED) await pipeline(chunks, checked, target);
    else await pipeline(chunks, createInflateRaw(), checked, target);
  }

  async #readData(entry: ZipRecord): Promise<Buffer> {
    assertReadable(entry);
    const { headerStart, compressedSize } = entry;
    const usual = ENTRY_HEADER_BYTES + Buffer.byteLength(entry.storedName) + EXTRA_FIELD_BYTES;
    const block = await this.#bytes.read(headerStart, usual + compressedSize);
    const start = dataStart(entry, block);
    const data = block.subarray(start, start + compressedSize);
    if (data.length === compressedSize) return data;
    return this.#bytes.read(headerStart + start, compressedSize);
  }

  async *#chunks(entry: ZipRecord): AsyncGenerator<Buffer> {
    assertReadable(entry);
    const header = await this.#bytes.read(entry.headerStart, ENTRY_HEADER_BYTES);
    let at = entry.headerStart + dataStart(entry, header);
    const end = at + entry.compressedSize;
    while (at < end) {
      const chunk = await this.#bytes.read(at, Math.min(CHUNK_BYTES, end - at));
      if (chunk.length === 0) throw damaged(entry);
      yield chunk;
      at += chunk.length;
    }
  }
}

function memoryBytes(source: Uint8Array): ByteSource {
  const buffer = Buffer.from(source.buffer, source.byteOffset, source.byteLength);
  return {
    size: buffer.length,
    read: async (position, length) => buffer.subarray(position, position + length),
  };
}

async function fileBytes(handle: FileHandle): Promise<ByteSource> {
  const { size } = await handle.stat();
  return {
    size,
    async read(position, length) {
      // The length comes from the archive, and may be nonsense.
      const buffer = Buffer.allocUnsafe(Math.max(0, Math.min(length, size - position)));
      let filled = 0;
      while (filled < buffer.length) {
        const { bytesRead } = await handle.read(
          buffer,
          filled,
          buffer.length - filled,
          position + filled,
        );
        if (bytesRead === 0) break;
        filled += bytesRead;
      }
      return buffer.subarray(0, filled);
    },
  };
}

/** Where an entry's data begins, counted from its header. */
function dataStart(entry: ZipRecord, header: Buffer): number {
  if (header.length < ENTRY_HEADER_BYTES || header.readUInt32LE(0) !== ENTRY_HEADER) {
    throw damaged(entry);
  }
  return ENTRY_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
}

function assertReadable(entry: ZipRecord): void {
  if (entry.isEncrypted) throw new Error(`The archive entry is encrypted: ${entry.storedName}`);
  if (entry.method !== STORED && entry.method !== DEFLATED) {
    throw new Error(`Unknown compression method ${entry.method}: ${entry.storedName}`);
  }
}

const inflateElsewhere = promisify(inflateRaw) as (
  data: Buffer,
  options: { maxOutputLength: number },
) => Promise<Buffer>;

async function inflate(entry: ZipRecord, data: Buffer): Promise<Buffer> {
  const options = { maxOutputLength: Math.max(1, entry.uncompressedSize) };
  return entry.uncompressedSize <= INFLATE_AT_ONCE_BYTES
    ? inflateRawSync(data, options)
    : inflateElsewhere(data, options);
}

/** An entry that unpacks to more than it says must not fill the disk. */
async function* checkData(entry: ZipRecord, chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let size = 0;
  let crc = 0;
  for await (const chunk of chunks) {
    size += chunk.length;
    if (size > entry.uncompressedSize) throw damaged(entry);
    crc = crc32(chunk, crc);
    yield chunk;
  }
  if (size !== entry.uncompressedSize || crc !== entry.crc) throw damaged(entry);
}

function damaged(entry: ZipRecord): Error {
  return new Error(`The archive entry is damaged: ${entry.storedName}`);
}
