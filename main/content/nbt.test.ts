/*
 * Checks the NBT reader from both sides: sound data must give the right values down to the wanted
 * depth, and damaged or oversized data must be refused. Sound input mostly comes from the
 * `writeNbt` helper, while the damaged cases are put together byte by byte.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { writeNbt } from '../../tests/nbt.ts';
import { readNbt, readNbtFile } from './nbt.ts';

/**
 * The start of a root compound: tag 10, then a name length of 0 in two bytes.
 */
const ROOT = [10, 0, 0];

test('values of all kinds are read, but only as deep as wanted', () => {
  const bytes = writeNbt({
    text: 'Größe 世界 🌍\0',
    small: true,
    number: -7,
    time: 2n ** 53n + 1n,
    list: ['a', 'b'],
    inner: { deeper: { x: 1 }, y: 2 },
    __proto__key: 1,
  });
  // The root is level 1 and `inner` level 2, so `deeper` at level 3 is left out, yet `y` behind it
  // must still be found.
  expect(readNbt(bytes, { depth: 2 })).toEqual(
    new Map<string, unknown>([
      ['text', 'Größe 世界 🌍\0'],
      ['small', 1],
      ['number', -7],
      ['time', 2n ** 53n + 1n],
      ['list', ['a', 'b']],
      ['inner', new Map([['y', 2]])],
      ['__proto__key', 1],
    ]),
  );
});

test('what follows an array or a fraction is read at the right place', () => {
  // Nameless arrays of one byte, one int and no longs. Their contents include 9, the tag of a
  // list, which would be misread if the reader stopped too early.
  const arrays = [7, 0, 0, 0, 0, 0, 1, 9, 11, 0, 0, 0, 0, 0, 1, 0, 0, 0, 9, 12, 0, 0, 0, 0, 0, 0];
  // A short `a` of bytes 1, 0 (256), a float `b` of 0x3f800000 (1) and a double `c` of eight
  // zeros.
  const numbers = [
    2,
    0,
    1,
    97,
    1,
    0,
    5,
    0,
    1,
    98,
    0x3f,
    0x80,
    0,
    0,
    6,
    0,
    1,
    99,
    ...Array(8).fill(0),
  ];
  const root = readNbt(Buffer.from([...ROOT, ...arrays, ...numbers, 0]), { depth: 1 });
  expect([root.get('a'), root.get('b'), root.get('c')]).toEqual([256, 1, 0]);
});

const listOf = (tag: number, count: number): number[] => {
  const bytes = Buffer.alloc(4);
  bytes.writeInt32BE(count);
  return [9, 0, 0, tag, ...bytes];
};

// The million compounds are well-formed, one end byte each, so only the limit of 200,000 values
// stops them. The last case nests 100,000 lists, far beyond 512 levels.
test.each([
  ['an empty file', []],
  ['a text file', [...Buffer.from('hello')]],
  ['a file that breaks off', [...ROOT, 3, 0, 1, 97, 0, 0]],
  ['an unknown type', [...ROOT, 13, 0, 0, 0]],
  ['a text longer than the file', [...ROOT, 8, 0, 0, 0xff, 0xff, 97]],
  ['an array longer than the file', [...ROOT, 12, 0, 0, 0x7f, 0xff, 0xff, 0xff]],
  ['a list of two thousand million elements without bytes', [...ROOT, ...listOf(0, 2 ** 31 - 1)]],
  ['a list of a million empty compounds', [...ROOT, ...listOf(10, 1e6), ...Array(1e6 + 1).fill(0)]],
  [
    'an endless nesting of lists',
    [...ROOT, 9, 0, 0, ...Buffer.alloc(500_000, Buffer.from([9, 0, 0, 0, 1]))],
  ],
])('%s is refused', (_what, bytes) => {
  // Depth 3 matters: the compounds in the list lie on level 3, and values beyond the wanted depth
  // aren't counted.
  expect(() => readNbt(Buffer.from(bytes), { depth: 3 })).toThrow('The NBT data is damaged');
});

test('a huge file is refused, and so is a small one that unpacks to a huge one', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'nbt-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'level.dat');
  writeFileSync(file, gzipSync(writeNbt({ a: 1 })));
  expect(await readNbtFile(file, { depth: 1 })).toEqual(new Map([['a', 1]]));
  // The data is sound, and nobody reads the zeros behind it: only the size is wrong.
  const huge = Buffer.concat([writeNbt({ a: 1 }), Buffer.alloc(33 * 1024 * 1024)]);
  // The plain file fails by its size on disk. The packed one is small enough there, and fails when
  // unpacking passes 32 MiB.
  for (const bytes of [huge, gzipSync(huge)]) {
    writeFileSync(file, bytes);
    await expect(readNbtFile(file, { depth: 1 })).rejects.toThrow();
  }
});
