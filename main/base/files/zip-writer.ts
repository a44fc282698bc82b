/*
 * Writes a ZIP archive through an open file handle, each piece at a position the writer works out
 * itself. Entries held in memory queue up and go out about a megabyte at a time, while a file on
 * disk is deflated straight into the archive. Both paths share one position, which also counts the
 * queued bytes, and both leave a directory record in memory that is written after the last entry.
 * Calls must therefore be awaited one after another: an entry added during a flush would be
 * dropped with the queue. Nothing lists the entries until the end has been written.
 */
import { createReadStream } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { crc32, createDeflateRaw } from 'node:zlib';
import {
  DEFLATED,
  DIRECTORY_RECORD,
  DIRECTORY_RECORD_BYTES,
  END,
  END_64,
  END_64_BYTES,
  END_BYTES,
  ENTRY_HEADER,
  ENTRY_HEADER_BYTES,
  LOCATOR_64,
  LOCATOR_64_BYTES,
  SEE_64_BIT,
  STORED,
} from './zip-format.ts';

/** An entry whose bytes are in memory, or a large file, which is packed while it is being added. */
export type PackedEntry = PackedBytes | PackedFile;

interface EntryName {
  name: string;
  isExecutable?: boolean;
}

interface PackedFile extends EntryName {
  file: string;
  /**
   * Decides only whether the header gets 64-bit fields; the size that is recorded is counted while
   * the file is read.
   */
  size: number;
}

export interface PackedBytes extends EntryName {
  bytes: Uint8Array;
  /**
   * The deflated form of `bytes`, if there is one; the checksum and the unpacked size are still
   * taken from `bytes`.
   */
  packed?: Uint8Array;
}

interface Facts {
  name: Buffer;
  isExecutable: boolean;
  method: typeof STORED | typeof DEFLATED;
  crc: number;
  packedSize: number;
  size: number;
}

const VERSION = 20;
const VERSION_64 = 45;
const MADE_ON_UNIX = 3 << 8;
const EXECUTABLE_FILE = 0o100755;
const UTF8_NAMES = 0x0800;
/** Larger files get 64-bit fields: when they are packed, they may grow past the limit of 32 bits. */
const LARGEST_SURE_BYTES = 0xff000000;
const WRITE_BYTES = 1024 * 1024;

/** Appends entries to an archive, and at its end the directory that lists them. */
export class ZipWriter {
  readonly #file: FileHandle;
  readonly #time = dosTime(new Date());
  #position = 0;
  #waiting: Uint8Array[] = [];
  #waitingBytes = 0;
  readonly #directory: Buffer[] = [];

  constructor(file: FileHandle) {
    this.#file = file;
  }

  async add(entry: PackedEntry): Promise<void> {
    if ('file' in entry) return this.#addFile(entry);
    const { bytes, packed } = entry;
    const content = packed ?? bytes;
    const facts: Facts = {
      ...nameOf(entry),
      method: packed ? DEFLATED : STORED,
      crc: crc32(bytes),
      packedSize: content.length,
      size: bytes.length,
    };
    // Must come before the append, which moves the position: the record has to hold where this
    // entry begins.
    this.#list(facts);
    await this.#append(this.#entryHeader(facts), content);
  }

  async end(): Promise<void> {
    const start = this.#position;
    const count = this.#directory.length;
    for (const record of this.#directory) await this.#append(record);
    const size = this.#position - start;
    // The position is now the directory's end, so this one test also covers a start or a size past
    // the 32-bit limit.
    if (count >= SEE_64_BIT.short || this.#position >= SEE_64_BIT.long) {
      await this.#append(end64(count, size, start));
    }
    await this.#append(endOf(count, size, start));
    await this.#flush();
  }

  /** The entry's header is written last, when its sizes and checksum are known. */
  async #addFile(entry: PackedFile): Promise<void> {
    const { file: source } = entry;
    // Queued bytes have to go out first: a flush counts back from the position, and after the jump
    // below it would write them in the wrong place.
    await this.#flush();
    const facts: Facts = { ...nameOf(entry), method: DEFLATED, crc: 0, packedSize: 0, size: 0 };
    // Has to be settled before any content is written, because the 64-bit field makes the header
    // 20 bytes longer and the content begins right behind it.
    const isLarge = entry.size >= LARGEST_SURE_BYTES;
    const headerStart = this.#position;
    // The zeros in the facts don't matter here, since only the name and `isLarge` change the
    // header's length.
    const start = headerStart + this.#entryHeader(facts, { isLarge }).length;
    await pipeline(
      createReadStream(source, { highWaterMark: WRITE_BYTES }),
      async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          facts.crc = crc32(chunk, facts.crc);
          facts.size += chunk.length;
          yield chunk;
        }
      },
      createDeflateRaw({ chunkSize: WRITE_BYTES }),
      async (chunks: AsyncIterable<Buffer>) => {
        for await (const chunk of chunks) {
          await writeAll(this.#file, chunk, start + facts.packedSize);
          facts.packedSize += chunk.length;
        }
      },
    );
    if (!isLarge && Math.max(facts.size, facts.packedSize) >= SEE_64_BIT.long) {
      throw new Error(`The file has grown while it was packed: ${source}`);
    }
    this.#list(facts);
    await writeAll(this.#file, this.#entryHeader(facts, { isLarge }), headerStart);
    // Moves only after all writes have succeeded, so until then the position is still the
    // header's, which the directory record above relies on.
    this.#position = start + facts.packedSize;
  }

  #entryHeader(facts: Facts, options?: { isLarge: boolean }): Buffer {
    return entryHeader(facts, this.#time, options);
  }

  /** Adds the entry that begins at the present position to the directory. */
  #list(facts: Facts): void {
    this.#directory.push(directoryRecord(facts, this.#time, this.#position));
  }

  /**
   * Keeps the arrays themselves until the next flush, so a caller must not change them after
   * handing them over.
   */
  async #append(...parts: Uint8Array[]): Promise<void> {
    for (const part of parts) {
      this.#waiting.push(part);
      this.#waitingBytes += part.length;
      this.#position += part.length;
    }
    if (this.#waitingBytes >= WRITE_BYTES) await this.#flush();
  }

  async #flush(): Promise<void> {
    const bytes = Buffer.concat(this.#waiting);
    await writeAll(this.#file, bytes, this.#position - bytes.length);
    this.#waiting = [];
    this.#waitingBytes = 0;
  }
}

function nameOf({ name, isExecutable = false }: EntryName): Pick<Facts, 'name' | 'isExecutable'> {
  // Lengths in the archive count these UTF-8 bytes, not characters: `größe.bin` has 9 characters
  // and 11 bytes.
  return { name: Buffer.from(name), isExecutable };
}

async function writeAll(file: FileHandle, bytes: Buffer, position: number): Promise<void> {
  let done = 0;
  while (done < bytes.length) {
    // One write may take fewer bytes than it was given, so the rest follows at the place where it
    // left off.
    done += (await file.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
  }
}

function entryHeader(
  { name, method, crc, packedSize, size }: Facts,
  time: number,
  { isLarge = false } = {},
): Buffer {
  const extra = isLarge ? extra64([size, packedSize]) : EMPTY;
  const header = Buffer.alloc(ENTRY_HEADER_BYTES);
  header.writeUInt32LE(ENTRY_HEADER, 0);
  header.writeUInt16LE(isLarge ? VERSION_64 : VERSION, 4);
  header.writeUInt16LE(UTF8_NAMES, 6);
  header.writeUInt16LE(method, 8);
  header.writeUInt32LE(time, 10);
  header.writeUInt32LE(crc, 14);
  header.writeUInt32LE(isLarge ? SEE_64_BIT.long : packedSize, 18);
  header.writeUInt32LE(isLarge ? SEE_64_BIT.long : size, 22);
  header.writeUInt16LE(name.length, 26);
  header.writeUInt16LE(extra.length, 28);
  return Buffer.concat([header, name, extra]);
}

function directoryRecord(
  { name, isExecutable, method, crc, packedSize, size }: Facts,
  time: number,
  start: number,
): Buffer {
  const isLarge = (value: number): boolean => value >= SEE_64_BIT.long;
  // Only values that don't fit are listed, in this fixed order; the short field of each holds the
  // marker instead. With just the start too large, the extra is 4 + 8 = 12 bytes long.
  const extra = extra64([size, packedSize, start].filter(isLarge));
  const record = Buffer.alloc(DIRECTORY_RECORD_BYTES);
  record.writeUInt32LE(DIRECTORY_RECORD, 0);
  // Files that aren't executable get the usual permissions of whoever unpacks them.
  record.writeUInt16LE(isExecutable ? MADE_ON_UNIX | VERSION_64 : VERSION_64, 4);
  record.writeUInt16LE(extra.length > 0 ? VERSION_64 : VERSION, 6);
  record.writeUInt16LE(UTF8_NAMES, 8);
  record.writeUInt16LE(method, 10);
  record.writeUInt32LE(time, 12);
  record.writeUInt32LE(crc, 16);
  record.writeUInt32LE(Math.min(packedSize, SEE_64_BIT.long), 20);
  record.writeUInt32LE(Math.min(size, SEE_64_BIT.long), 24);
  record.writeUInt16LE(name.length, 28);
  record.writeUInt16LE(extra.length, 30);
  if (isExecutable) record.writeUInt16LE(EXECUTABLE_FILE, 40);
  record.writeUInt32LE(Math.min(start, SEE_64_BIT.long), 42);
  return Buffer.concat([record, name, extra]);
}

const EMPTY = Buffer.alloc(0);

function extra64(values: number[]): Buffer {
  if (values.length === 0) return EMPTY;
  const extra = Buffer.alloc(4 + 8 * values.length);
  extra.writeUInt16LE(1, 0);
  extra.writeUInt16LE(8 * values.length, 2);
  for (const [i, value] of values.entries()) extra.writeBigUInt64LE(BigInt(value), 4 + 8 * i);
  return extra;
}

function endOf(count: number, size: number, start: number): Buffer {
  const end = Buffer.alloc(END_BYTES);
  end.writeUInt32LE(END, 0);
  end.writeUInt16LE(Math.min(count, SEE_64_BIT.short), 8);
  end.writeUInt16LE(Math.min(count, SEE_64_BIT.short), 10);
  end.writeUInt32LE(Math.min(size, SEE_64_BIT.long), 12);
  end.writeUInt32LE(Math.min(start, SEE_64_BIT.long), 16);
  return end;
}

/** The 64-bit end of the archive, and the record that tells where that end begins. */
function end64(count: number, size: number, start: number): Buffer {
  const end = Buffer.alloc(END_64_BYTES + LOCATOR_64_BYTES);
  end.writeUInt32LE(END_64, 0);
  // The length of what follows this field: the record ends at 48 + 8 = 56, less the 12 bytes up to
  // here.
  end.writeBigUInt64LE(44n, 4);
  end.writeUInt16LE(VERSION_64, 12);
  end.writeUInt16LE(VERSION_64, 14);
  end.writeBigUInt64LE(BigInt(count), 24);
  end.writeBigUInt64LE(BigInt(count), 32);
  end.writeBigUInt64LE(BigInt(size), 40);
  end.writeBigUInt64LE(BigInt(start), 48);
  end.writeUInt32LE(LOCATOR_64, END_64_BYTES);
  end.writeBigUInt64LE(BigInt(start + size), END_64_BYTES + 8);
  end.writeUInt32LE(1, END_64_BYTES + 16);
  return end;
}

/** The time as ZIP archives store it: local time, in steps of two seconds. */
function dosTime(date: Date): number {
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1);
  const years = Math.max(0, date.getFullYear() - 1980);
  const day = (years << 9) | ((date.getMonth() + 1) << 5) | date.getDate();
  // From 2044 on the year sets the highest bit (64 << 9 = 0x8000), and `>>> 0` keeps the result
  // from turning negative, which an unsigned write rejects.
  return ((day << 16) | time) >>> 0;
}
