import { readFile, stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';

/** A value of the game's own format for data. 64-bit numbers are bigints, arrays stay bytes. */
export type NbtValue = number | bigint | string | Uint8Array | NbtValue[] | NbtCompound;

export type NbtCompound = Map<string, NbtValue>;

interface ReadOptions {
  /**
   * How many levels of compounds and lists to return, the outermost included. This keeps the result
   * small: mods can store a lot of data in the files of worlds.
   */
  depth: number;
}

/** The limit for a file and for its unpacked content. Real files are far smaller. */
const MOST_BYTES = 32 * 1024 * 1024;
/** This limits the memory used: a value of one byte in the file takes up far more once read. */
const MOST_VALUES = 200_000;
/** How deep values may be nested. The game has the same limit. */
const MOST_LEVELS = 512;

const TAG_END = 0;
const TAG_LIST = 9;
const TAG_COMPOUND = 10;

const unzip = promisify(gunzip) as (
  bytes: Buffer,
  options: { maxOutputLength: number },
) => Promise<Buffer>;

/** Reads a file, compressed or not. Fails when it is damaged, or larger than any real one. */
export async function readNbtFile(file: string, options: ReadOptions): Promise<NbtCompound> {
  const status = await stat(file);
  if (!status.isFile() || status.size > MOST_BYTES) throw damaged();
  const bytes = await readFile(file);
  const isCompressed = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const content = isCompressed ? await unzip(bytes, { maxOutputLength: MOST_BYTES }) : bytes;
  return readNbt(content, options);
}

export function readNbt(bytes: Buffer, { depth }: ReadOptions): NbtCompound {
  return new NbtReader(bytes, depth).readRoot();
}

class NbtReader {
  #at = 0;
  #wantedValues = 0;
  readonly #bytes: Buffer;
  readonly #depth: number;

  constructor(bytes: Buffer, depth: number) {
    this.#bytes = bytes;
    this.#depth = depth;
  }

  readRoot(): NbtCompound {
    if (this.#readTag() !== TAG_COMPOUND) throw damaged();
    // The root's name, which says nothing.
    this.#readText();
    return this.#readCompound(1) ?? new Map();
  }

  /** Returns undefined for a compound or a list that lies too deep. */
  #readValue(tag: number, level: number): NbtValue | undefined {
    const bytes = this.#bytes;
    switch (tag) {
      case 1:
        return bytes.readInt8(this.#pass(1));
      case 2:
        return bytes.readInt16BE(this.#pass(2));
      case 3:
        return bytes.readInt32BE(this.#pass(4));
      case 4:
        return bytes.readBigInt64BE(this.#pass(8));
      case 5:
        return bytes.readFloatBE(this.#pass(4));
      case 6:
        return bytes.readDoubleBE(this.#pass(8));
      case 7:
        return this.#take(this.#readCount());
      case 8:
        return decodeJavaText(this.#readText());
      case TAG_LIST:
        return this.#readList(level + 1);
      case TAG_COMPOUND:
        return this.#readCompound(level + 1);
      case 11:
        return this.#take(this.#readCount() * 4);
      case 12:
        return this.#take(this.#readCount() * 8);
      default:
        throw damaged();
    }
  }

  #readCompound(level: number): NbtCompound | undefined {
    const compound: NbtCompound | undefined = this.#isWanted(level) ? new Map() : undefined;
    for (let tag = this.#readTag(); tag !== TAG_END; tag = this.#readTag()) {
      const name = this.#readText();
      const value = this.#readValue(tag, level);
      if (compound && value !== undefined) {
        this.#countWanted();
        compound.set(decodeJavaText(name), value);
      }
    }
    return compound;
  }

  #readList(level: number): NbtValue[] | undefined {
    const list: NbtValue[] | undefined = this.#isWanted(level) ? [] : undefined;
    const tag = this.#readTag();
    // `TAG_END` values take no bytes, so a tiny file may list billions. `#readValue` refuses them.
    for (let left = this.#readCount(); left > 0; left--) {
      const value = this.#readValue(tag, level);
      if (list && value !== undefined) {
        this.#countWanted();
        list.push(value);
      }
    }
    return list;
  }

  #isWanted(level: number): boolean {
    if (level > MOST_LEVELS) throw damaged();
    return level <= this.#depth;
  }

  #countWanted(): void {
    if (++this.#wantedValues > MOST_VALUES) throw damaged();
  }

  #readTag(): number {
    return this.#bytes[this.#pass(1)]!;
  }

  /** A negative count means 0, as in the game. */
  #readCount(): number {
    return Math.max(0, this.#bytes.readInt32BE(this.#pass(4)));
  }

  #readText(): Buffer {
    return this.#take(this.#bytes.readUInt16BE(this.#pass(2)));
  }

  #take(length: number): Buffer {
    const start = this.#pass(length);
    return this.#bytes.subarray(start, start + length);
  }

  /** Passes over that many bytes, and returns where they begin. */
  #pass(length: number): number {
    const start = this.#at;
    this.#at += length;
    if (this.#at > this.#bytes.length) throw damaged();
    return start;
  }
}

/**
 * Decodes Java's variant of UTF-8. It writes emoji as two surrogates of three bytes each, and the
 * character 0 as two bytes.
 */
function decodeJavaText(bytes: Buffer): string {
  const text = bytes.toString('utf8');
  if (!text.includes('\ufffd')) return text;
  const units: number[] = [];
  for (let at = 0; at < bytes.length;) {
    const first = bytes[at++]!;
    if (first < 0x80) units.push(first);
    else if (first < 0xe0) units.push(((first & 0x1f) << 6) | (bytes[at++]! & 0x3f));
    else units.push(((first & 0x0f) << 12) | ((bytes[at++]! & 0x3f) << 6) | (bytes[at++]! & 0x3f));
  }
  return String.fromCharCode(...units);
}

function damaged(): Error {
  return new Error('The NBT data is damaged');
}
