/*
 * Checks that values passed through `encode` and then `decode` come back strictly equal, and that
 * a Node.js buffer comes back as a plain `Uint8Array`.
 */
import { expect, test } from 'vitest';
import { decode, encode } from './wire.ts';

test.each([
  ['plain data', { a: [1, 'x', null, true], b: { c: 0.5 } }],
  ['a field without a value', { icon: undefined, name: 'x' }],
  ['an undefined answer', undefined],
  ['bytes', { png: new Uint8Array([0, 255, 128]) }],
  ['numbers that JSON lacks', [Infinity, NaN]],
  ['data that looks like a mark', { $wire: 'undefined', x: { $wire: 'bytes', base64: '!' } }],
  ['a text that holds the mark', ['$wire']],
])('encoding and decoding keeps %s', (_name, value) => {
  const back = decode(encode(value));
  // `toStrictEqual`, unlike `toEqual`, tells a field that holds undefined from a missing one.
  expect(back).toStrictEqual(value);
});

test('a Node buffer arrives as bytes', () => {
  expect(decode(encode(Buffer.from('hi')))).toStrictEqual(new Uint8Array([104, 105]));
});
