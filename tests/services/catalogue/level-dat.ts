/*
 * Encodes a small world description as gzip-compressed NBT. named writes a tag's type, name and
 * payload, and payload calls it again for each member of a compound, which an end byte closes.
 */
import { gzipSync } from 'node:zlib';

type Tag = string | number | bigint | { [name: string]: Tag };

const TAG = { end: 0, int: 3, long: 4, string: 8, compound: 10 };

/** The file by which the game knows a world. */
export function levelDat(name: string, gameVersion: string): Buffer {
  const level = {
    Data: {
      LevelName: name,
      GameType: 0,
      LastPlayed: BigInt(Date.UTC(2024, 0, 2)),
      Version: { Name: gameVersion, Id: 3465 },
    },
  };
  return gzipSync(named('', level));
}

function named(name: string, tag: Tag): Buffer {
  return Buffer.concat([Buffer.of(typeOf(tag)), text(name), payload(tag)]);
}

function typeOf(tag: Tag): number {
  if (typeof tag === 'string') return TAG.string;
  if (typeof tag === 'number') return TAG.int;
  return typeof tag === 'bigint' ? TAG.long : TAG.compound;
}

function payload(tag: Tag): Buffer {
  if (typeof tag === 'string') return text(tag);
  if (typeof tag === 'object') {
    const members = Object.entries(tag).map(([name, member]) => named(name, member));
    return Buffer.concat([...members, Buffer.of(TAG.end)]);
  }
  const bytes = Buffer.alloc(typeof tag === 'bigint' ? 8 : 4);
  if (typeof tag === 'bigint') bytes.writeBigInt64BE(tag);
  else bytes.writeInt32BE(tag);
  return bytes;
}

function text(value: string): Buffer {
  const bytes = Buffer.from(value);
  // The length counts bytes, not characters: "é" is written as 0, 2 and its two bytes. Text above
  // 65,535 bytes throws.
  const length = Buffer.alloc(2);
  length.writeUInt16BE(bytes.length);
  return Buffer.concat([length, bytes]);
}
