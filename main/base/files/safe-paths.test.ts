/*
 * Tests the rules for names and for paths that come from outside, mostly as tables of input and
 * expected result. The functions work on text alone, so none of the paths has to exist. Where a
 * result depends on the system, the test changes the shared `platformInfo` and puts it back, so
 * that later tests see the real system.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { platformInfo } from '../platform-info.ts';
import { isSafeName, isVersionName, sanitizeFileName } from './names.ts';
import {
  assertSafeArchivePath,
  isInsidePath,
  isSamePath,
  safeJoinInside,
  toForwardSlashes,
} from './safe-paths.ts';

// The message shows which check refused the path, and quotes the path as it was given. Backslashes
// are turned into "/" before the checks, so `\server\x` counts as absolute and `mods\..\x` as a
// traversal.
test.each([
  ['/etc/passwd', 'Refusing unsafe absolute path: /etc/passwd'],
  ['\\server\\x', 'Refusing unsafe absolute path: \\server\\x'],
  ['C:\\x', 'Refusing unsafe drive or stream separator in path: C:\\x'],
  ['mods/a.jar:hidden', 'Refusing unsafe drive or stream separator in path: mods/a.jar:hidden'],
  ['mods/../../x', 'Refusing unsafe traversal segment in path: mods/../../x'],
  ['mods\\..\\x', 'Refusing unsafe traversal segment in path: mods\\..\\x'],
  ['config/aux.toml', 'Refusing unsafe reserved device name in path: config/aux.toml'],
  ['LPT1', 'Refusing unsafe reserved device name in path: LPT1'],
])('the path %s is refused', (name, message) => {
  expect(() => assertSafeArchivePath(name)).toThrow(message);
});

// These come close to a refusal: `auxiliary` only begins like a device, `com` lacks the digit, and
// `a..b` and `...c` aren't the segment `..`.
test.each(['mods/a.jar', 'config/auxiliary.toml', 'a..b/...c', 'com/mojang/X.class', 'dir/'])(
  'the path %s is allowed',
  (name) => assertSafeArchivePath(name),
);

// A leading "/" and any ".." must survive, or `assertSafeArchivePath` would no longer see them.
// `././` shrinks to `./` and not to an empty text.
test.each([
  ['a\\b.txt', 'a/b.txt'],
  ['.//././a//b/./c', 'a/b/c'],
  ['a.txt/.', 'a.txt/'],
  ['dir//', 'dir/'],
  ['././', './'],
  ['//server/x', '/server/x'],
  ['.a/b./..c', '.a/b./..c'],
  ['a/../b', 'a/../b'],
])('the path %s becomes %s', (name, plain) => {
  expect(toForwardSlashes(name)).toBe(plain);
});

test('names that Windows refuses are changed there, and only there', () => {
  const name = 'a|b/<\x01>?"*.zip';
  expect(toForwardSlashes(name)).toBe(platformInfo.isWindows ? 'a_b/______.zip' : name);
  const { isWindows } = platformInfo;
  Object.assign(platformInfo, { isWindows: true });
  try {
    // Six refused characters, the control character among them, give six underscores.
    expect(toForwardSlashes(name)).toBe('a_b/______.zip');
    // A ":" isn't replaced even on Windows, so the path is still refused.
    expect(() => assertSafeArchivePath('C:a?')).toThrow('drive or stream separator');
  } finally {
    Object.assign(platformInfo, { isWindows });
  }
});

test('a joined path must lie below its folder, and not be the folder itself', () => {
  const base = path.resolve('/instances/one');
  expect(safeJoinInside(base, 'mods', 'sub\\a.jar')).toBe(path.join(base, 'mods', 'sub', 'a.jar'));
  // The first three resolve to the folder itself, which gives an empty relative path. The last is
  // refused earlier, for its "..".
  for (const parts of [[], [''], ['.'], ['mods', '../../two']]) {
    expect(() => safeJoinInside(base, ...parts)).toThrow(/^Refusing /);
  }
});

test('"/database" is not inside "/data"', () => {
  const folder = path.resolve('/data');
  expect(isInsidePath(path.join(folder, 'x'), folder)).toBe(true);
  expect(isInsidePath(folder, folder)).toBe(true);
  expect(isInsidePath(path.resolve('/database'), folder)).toBe(false);
  // The root already ends with a separator. With a second one added, the prefix would match no
  // path.
  expect(isInsidePath(folder, path.parse(folder).root)).toBe(true);
});

// `normalize` joins "e" and the combining accent into one character, and `pathKey` calls it only
// on macOS.
test.each([
  ['Linux', false, { isLinux: true }],
  ['Windows', false, { isWindows: true }],
  ['macOS', true, { isMacOS: true }],
])('on %s, "é" is the same as one character and as two: %s', (_, isSame, system) => {
  // A copy, because the next line changes the shared object in place.
  const before = { ...platformInfo };
  Object.assign(platformInfo, { isLinux: false, isWindows: false, isMacOS: false }, system);
  expect(isSamePath('mods/\u00e9.jar', 'mods/e\u0301.jar')).toBe(isSame);
  Object.assign(platformInfo, before);
});

// Version names may also hold single spaces between words and signs such as "+" and "[", but may
// not end with a dot. Both patterns refuse `a\n`, as "$" here matches only at the very end.
test.each([
  ['1.21.4-rc_1', true, true],
  ['..a', true, true],
  ['.', false, false],
  ['..', false, false],
  ['...', false, false],
  ['', false, false],
  ['a/b', false, false],
  ['a\n', false, false],
  ['1.14 Pre-Release 5', false, true],
  ['0.4.8+build.159', false, true],
  ["[1.8.9] Ann's Client (PvP & more)", false, true],
  ['1.8.9!', false, false],
  [' a', false, false],
  ['a ', false, false],
])('%j is a safe name: %s, and one of a version: %s', (name, isSafe, isVersion) => {
  expect([isSafeName(name), isVersionName(name)]).toEqual([isSafe, isVersion]);
});

// Refused characters become spaces, and runs of spaces shrink to one. The fallback serves when
// nothing is left, as with `???`, or when the part before the first dot names a device, as in
// `nul.txt`.
test.each([
  ['My: Pack', 'My Pack'],
  ['  a\t<b>  c ', 'a b c'],
  ['CON', 'fallback'],
  ['nul.txt', 'fallback'],
  ['???', 'fallback'],
])('sanitizeFileName(%j) gives %j', (name, clean) => {
  expect(sanitizeFileName(name, 'fallback')).toBe(clean);
});
