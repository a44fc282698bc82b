/** A value with its type, for places where D-Bus accepts any type. */
export class Variant {
  readonly signature: string;
  readonly value: unknown;

  constructor(signature: string, value: unknown) {
    this.signature = signature;
    this.value = value;
  }
}

/** The complete types that a signature lists: "sa{sv}i" is "s", "a{sv}" and "i". */
function splitSignature(signature: string): string[] {
  const types: string[] = [];
  for (let at = 0; at < signature.length;) {
    const end = endOfType(signature, at);
    types.push(signature.slice(at, end));
    at = end;
  }
  return types;
}

/**
 * Returns the index just after the type that begins at start. In "a{sv}i" from 0, the leading "a"
 * is skipped, the braces close at 4, and the result is 5.
 */
function endOfType(signature: string, start: number): number {
  let at = start;
  while (signature[at] === 'a') at++;
  if (signature[at] !== '(' && signature[at] !== '{') return at + 1;
  let depth = 0;
  // The first round takes the opening bracket itself, so depth is 1 before the condition is first
  // tested.
  do {
    if ('({'.includes(signature[at]!)) depth++;
    if (')}'.includes(signature[at]!)) depth--;
    at++;
  } while (depth > 0 && at < signature.length);
  return at;
}

/** Returns the number of bytes that a value's position must be a multiple of. */
function alignmentOf(type: string): number {
  // Texts and arrays fall to the default because they begin with a four-byte length. A signature
  // begins with a one-byte length, and a variant with a signature.
  switch (type[0]) {
    case 'y':
    case 'g':
    case 'v':
      return 1;
    case 'n':
    case 'q':
      return 2;
    case 'x':
    case 't':
    case 'd':
    case '(':
    case '{':
      return 8;
    default:
      return 4;
  }
}

/** Writes values in little-endian order. Dictionaries are given as records or maps. */
export class WireWriter {
  #bytes = Buffer.alloc(256);
  #length = 0;

  /**
   * A view of the writer's own memory, not a copy: take it when the writing is done, as later
   * writes may move to a larger buffer.
   */
  get bytes(): Buffer {
    return this.#bytes.subarray(0, this.#length);
  }

  align(size: number): void {
    // At length 13 and size 8 this adds (8 - 5) % 8 = 3 bytes. The outer remainder turns a full 8
    // into 0 when the position fits already.
    this.#reserve((size - (this.#length % size)) % size);
  }

  writeAll(signature: string, values: readonly unknown[]): void {
    splitSignature(signature).forEach((type, at) => this.write(type, values[at]));
  }

  write(type: string, value: unknown): void {
    this.align(alignmentOf(type));
    switch (type[0]) {
      case 'y':
        this.#put(1, (bytes, at) => bytes.writeUInt8(value as number, at));
        break;
      case 'b':
        this.#put(4, (bytes, at) => bytes.writeUInt32LE(value ? 1 : 0, at));
        break;
      case 'n':
        this.#put(2, (bytes, at) => bytes.writeInt16LE(value as number, at));
        break;
      case 'q':
        this.#put(2, (bytes, at) => bytes.writeUInt16LE(value as number, at));
        break;
      case 'i':
        this.#put(4, (bytes, at) => bytes.writeInt32LE(value as number, at));
        break;
      case 'u':
        this.#put(4, (bytes, at) => bytes.writeUInt32LE(value as number, at));
        break;
      case 'x':
        this.#put(8, (bytes, at) => bytes.writeBigInt64LE(BigInt(value as number), at));
        break;
      case 't':
        this.#put(8, (bytes, at) => bytes.writeBigUInt64LE(BigInt(value as number), at));
        break;
      case 'd':
        this.#put(8, (bytes, at) => bytes.writeDoubleLE(value as number, at));
        break;
      case 's':
      case 'o': {
        // The length counts bytes, not characters: "Grüße" has 5 characters but 7 bytes. One more
        // byte is reserved and stays zero as the terminator, which the length leaves out.
        const text = Buffer.from(value as string);
        this.#put(4, (bytes, at) => bytes.writeUInt32LE(text.length, at));
        this.#put(text.length + 1, (bytes, at) => text.copy(bytes, at));
        break;
      }
      case 'g': {
        const text = value as string;
        this.#put(1, (bytes, at) => bytes.writeUInt8(text.length, at));
        this.#put(text.length + 1, (bytes, at) => bytes.write(text, at, 'latin1'));
        break;
      }
      case 'v': {
        const { signature, value: inner } = value as Variant;
        this.write('g', signature);
        this.write(signature, inner);
        break;
      }
      case 'a':
        this.#writeArray(type.slice(1), value);
        break;
      case '(':
      case '{':
        this.writeAll(type.slice(1, -1), value as unknown[]);
        break;
      default:
        throw new Error(`D-Bus has no type "${type}"`);
    }
  }

  #writeArray(element: string, value: unknown): void {
    // The length is known only after the items are written, so its place is kept as an offset. The
    // buffer itself may be replaced meanwhile.
    const lengthAt = this.#reserve(4);
    // This padding is there even when the array is empty, and the length leaves it out. For
    // "a{sv}" at position 0, the length takes bytes 0 to 3 and the entries begin at 8.
    this.align(alignmentOf(element));
    const start = this.#length;
    const items =
      element[0] === '{' && !(value instanceof Map)
        ? Object.entries(value as object)
        : (value as Iterable<unknown>);
    for (const item of items) this.write(element, item);
    this.#bytes.writeUInt32LE(this.#length - start, lengthAt);
  }

  #put(size: number, fill: (bytes: Buffer, at: number) => unknown): void {
    // Must come before this.#bytes is read, because making room may put a larger buffer in its
    // place.
    const at = this.#reserve(size);
    fill(this.#bytes, at);
  }

  /** Makes room, filled with zeros, and returns where it begins. */
  #reserve(size: number): number {
    const start = this.#length;
    this.#length += size;
    if (this.#length > this.#bytes.length) {
      // Doubling the new length, not the old size, makes one step enough for a value of any size:
      // 200 bytes plus 1,001 give a buffer of 2,402.
      const larger = Buffer.alloc(this.#length * 2);
      this.#bytes.copy(larger);
      this.#bytes = larger;
    }
    return start;
  }
}

/** Reads values. Variants become their plain value, dictionaries with text keys become records. */
export class WireReader {
  readonly #bytes: Buffer;
  readonly #isLittle: boolean;
  #at = 0;

  constructor(bytes: Buffer, options: { isLittle: boolean }) {
    this.#bytes = bytes;
    this.#isLittle = options.isLittle;
  }

  align(size: number): void {
    this.#at = Math.ceil(this.#at / size) * size;
  }

  readAll(signature: string): unknown[] {
    return splitSignature(signature).map((type) => this.read(type));
  }

  read(type: string): unknown {
    this.align(alignmentOf(type));
    switch (type[0]) {
      case 'y':
        return this.#bytes.readUInt8(this.#take(1));
      case 'b':
        return this.#uint32() !== 0;
      case 'n':
        return this.#isLittle
          ? this.#bytes.readInt16LE(this.#take(2))
          : this.#bytes.readInt16BE(this.#take(2));
      case 'q':
        return this.#isLittle
          ? this.#bytes.readUInt16LE(this.#take(2))
          : this.#bytes.readUInt16BE(this.#take(2));
      case 'i':
        // Reinterprets the unsigned number as signed: 4,294,897,296 becomes -70,000.
        return this.#uint32() | 0;
      case 'h':
      case 'u':
        return this.#uint32();
      case 'x':
      case 't': {
        const [low, high] = this.#isLittle
          ? [this.#uint32(), this.#uint32()]
          : [this.#uint32(), this.#uint32()].toReversed();
        const value = (BigInt(high!) << 32n) | BigInt(low!);
        // For "x", asIntN takes the top bit as the sign. The result is a plain number, so integers
        // beyond 2 ** 53 may be rounded.
        return Number(type === 'x' ? BigInt.asIntN(64, value) : value);
      }
      case 'd':
        return this.#isLittle
          ? this.#bytes.readDoubleLE(this.#take(8))
          : this.#bytes.readDoubleBE(this.#take(8));
      case 's':
      case 'o':
        return this.#text(this.#uint32());
      case 'g':
        return this.#text(this.#bytes.readUInt8(this.#take(1)));
      case 'v':
        // The inner read yields the signature and moves past it, then the outer one aligns and
        // reads the value of that type.
        return this.read(this.read('g') as string);
      case 'a':
        return this.#readArray(type.slice(1));
      case '(':
      case '{':
        return this.readAll(type.slice(1, -1));
      default:
        throw new Error(`D-Bus has no type "${type}"`);
    }
  }

  #readArray(element: string): unknown {
    const length = this.#uint32();
    this.align(alignmentOf(element));
    // Counted from after the padding, as the writer does. With a length of 0 no item is read, and
    // the result is an empty list, record or map.
    const end = this.#at + length;
    const items: unknown[] = [];
    while (this.#at < end) items.push(this.read(element));
    if (element[0] !== '{') return items;
    const entries = items as [string | number, unknown][];
    // The letter after the brace is the key's type. Other keys go into a Map because a record
    // would turn numbers into text. Of equal keys, the last one wins in both.
    return 'sog'.includes(element[1]!) ? Object.fromEntries(entries) : new Map(entries);
  }

  #uint32(): number {
    const at = this.#take(4);
    return this.#isLittle ? this.#bytes.readUInt32LE(at) : this.#bytes.readUInt32BE(at);
  }

  #text(length: number): string {
    const start = this.#take(length + 1);
    return this.#bytes.toString('utf8', start, start + length);
  }

  #take(size: number): number {
    const start = this.#at;
    this.#at += size;
    return start;
  }
}
