/*
 * Checks that a version in any other form is refused, with a message that quotes it.
 */
import { expect, test } from 'vitest';
import { assertReleaseVersion } from './release.ts';

test('only a version of three plain numbers is released', () => {
  expect(() => assertReleaseVersion('4.10.0')).not.toThrow();
  for (const version of ['4.1', '4.01.0', 'v4.1.0', '4.1.0-beta.1', '4.1.0+5']) {
    expect(() => assertReleaseVersion(version)).toThrow(`"${version}"`);
  }
});
