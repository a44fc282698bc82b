/*
 * Checks which addresses `trailerAddress` returns and which it refuses. The refused ones differ
 * from a player's address in scheme, path, host or port; in one, the familiar host stands before
 * an @ and is only a user name.
 */
import { expect, test } from 'vitest';
import { trailerAddress } from './trailer-address.ts';

test.each([
  ['https://www.youtube.com/embed/abc?rel=0', true],
  ['https://www.youtube-nocookie.com/embed/abc', true],
  ['http://www.youtube.com/embed/abc', false],
  ['https://www.youtube.com/watch?v=abc', false],
  ['https://www.youtube.com.example.org/embed/abc', false],
  ['https://www.youtube.com@example.org/embed/abc', false],
  ['https://www.youtube.com:444/embed/abc', false],
  ['https://www.youtube.com/embed/../watch', false],
  [undefined, false],
])('%s is a trailer: %s', (address, isTrailer) => {
  // Parsing resolves `/embed/../watch` to `/watch` before the prefix is compared, so that case is
  // refused.
  expect(trailerAddress(address)).toBe(isTrailer ? address : undefined);
});
