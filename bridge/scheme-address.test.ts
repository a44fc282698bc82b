/*
 * Checks that icon and screenshot addresses survive `pageAddress`, a URL parser and
 * `customAddress` unchanged, and that neither function converts an address outside its own form.
 */
import { expect, test } from 'vitest';
import { customAddress, pageAddress } from './scheme-address.ts';

test.each([
  'quenfall-icon://icons/Ab%20c.png',
  'quenfall-icon://remote/?url=https%3A%2F%2Fexample.com%2Fa.png&w=64#part',
  // Address parsers would make 0.0.8.0 of the first, and small letters of the second.
  'quenfall-screenshot://2048/shot%20(1).PNG',
  'quenfall-screenshot://My_Pack/a.png',
])('%s comes back as it was written', (address) => {
  const onPage = pageAddress(address);
  expect(new URL(onPage).href).toBe(onPage);
  expect(customAddress(onPage)).toEqual({ scheme: address.split(':')[0], address });
});

test('other addresses stay as they are', () => {
  expect(pageAddress('https://example.com/a.png')).toBe('https://example.com/a.png');
  expect(customAddress('https://tarnwick.localhost/main.html')).toBeUndefined();
  // The prefix matches here, but "file" is not one of the custom schemes, so the lookup fails and
  // the result is undefined.
  expect(customAddress('https://tarnwick.localhost/@scheme/file/etc/passwd')).toBeUndefined();
});
