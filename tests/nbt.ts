import { gzipSync } from 'node:zlib';

/**
 * A value to write as NBT. Numbers become 32-bit integers, bigints 64-bit ones, and booleans one
 * byte. All items of a list must have the same type.
 */
export type NbtSample =
  string | number | bigint | boolean | NbtSample[] | { [name: string]: NbtSample };

/** Returns uncompressed NBT, as in the game's "servers.dat". */
export function writeNbt(root: { [name: string]: NbtSample }): Buffer {
  return Buffer.concat([Buffer.from([10, 0, 0]), payloadOf(root)]);
}

export function writeLevelDat(data: { [name: string]: NbtSample }): Buffer {
  return gzipSync(writeNbt({ Data: data }));
}

function tagOf(value: NbtSample): number {
  if (typeof value === 'boolean') return 1;
  if (typeof value === 'number') return 3;
  if (typeof value === 'bigint') return 4;
  if (typeof value === 'string') return 8;
  return Array.isArray(value) ? 9 : 10;
}

function payloadOf(value: NbtSample): Buffer {
  if (typeof value === 'string') return textOf(value);
  if (typeof value === 'boolean') return Buffer.from([Number(value)]);
  if (typeof value === 'number') return int(value);
  if (typeof value === 'bigint') {
    const bytes = Buffer.alloc(8);
    bytes.writeBigInt64BE(value);
    return bytes;
  }
  if (Array.isArray(value)) {
    const tag = value.length > 0 ? tagOf(value[0]!) : 0;
    return Buffer.concat([Buffer.from([tag]), int(value.length), ...value.map(payloadOf)]);
  }
  const entries = Object.entries(value).flatMap(([name, inner]) => [
    Buffer.from([tagOf(inner)]),
    textOf(name),
    payloadOf(inner),
  ]);
  return Buffer.concat([...entries, Buffer.from([0])]);
}

function int(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeInt32BE(value);
  return bytes;
}

/** Encodes text in Java's modified UTF-8, where each half of a surrogate pair is a character. */
function textOf(text: string): Buffer {
  const units = Array.from({ length: text.length }, (_, at) => text.charCodeAt(at));
  const bytes = units.flatMap((unit) => {
    if (unit > 0 && unit < 0x80) return [unit];
    if (unit < 0x800) return [0xc0 | (unit >> 6), 0x80 | (unit & 0x3f)];
    return [0xe0 | (unit >> 12), 0x80 | ((unit >> 6) & 0x3f), 0x80 | (unit & 0x3f)];
  });
  return Buffer.from([bytes.length >> 8, bytes.length & 0xff, ...bytes]);
}
