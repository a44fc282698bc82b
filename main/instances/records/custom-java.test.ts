/*
 * Checks how the Java that a player chose is turned into the path of a program, and when that
 * program is used for a game. Both run on a small tree of folders with empty files, so no Java is
 * ever started.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { platformInfo } from '../../base/platform-info.ts';
import { customJavaFor, customJavaPath } from './custom-java.ts';

const JAVA = platformInfo.isWindows ? 'javaw.exe' : 'java';

let home: string;

beforeAll(() => {
  // The space in the name makes each path below one that a player might put in quotes.
  home = mkdtempSync(path.join(tmpdir(), 'custom java '));
  // `empty` holds a folder that is named like the program. It must not pass for it, so the
  // expected path is the usual one under `bin`, though nothing is there.
  for (const folder of ['jdk/bin', 'jdk.bundle/Contents/Home/bin', `empty/${JAVA}`]) {
    mkdirSync(path.join(home, folder), { recursive: true });
  }
  for (const folder of ['jdk/bin', 'jdk.bundle/Contents/Home/bin']) {
    writeFileSync(path.join(home, folder, JAVA), '');
  }
  symlinkSync(path.join(home, 'jdk/bin'), path.join(home, 'link'), 'junction');
});
afterAll(() => rmSync(home, { recursive: true }));

test.each([
  ['the program itself', `jdk/bin/${JAVA}`, `jdk/bin/${JAVA}`],
  ['its folder', 'jdk', `jdk/bin/${JAVA}`],
  ['its "bin"', 'jdk/bin/', `jdk/bin/${JAVA}`],
  ['a bundle', 'jdk.bundle', `jdk.bundle/Contents/Home/bin/${JAVA}`],
  ['a folder without Java', 'empty', `empty/bin/${JAVA}`],
  ['a path that does not exist', 'none', 'none'],
  ['a path that can’t be read', `jdk/bin/${JAVA}/x`, `jdk/bin/${JAVA}/x`],
])('finds the path of a custom Java that was chosen as %s', (_, chosen, expected) => {
  const javaPath = `${home}/${chosen}`;
  for (const written of [javaPath, ` ${javaPath} `, `"${javaPath}"`, `'${javaPath}'`]) {
    expect(path.normalize(customJavaPath({ javaPath: written })!)).toBe(path.join(home, expected));
  }
});

test.each([undefined, '', '  ', '""'])('%j chooses no custom Java', (javaPath) => {
  expect(customJavaPath(javaPath === undefined ? {} : { javaPath })).toBeUndefined();
});

test.each([
  ['1.8.0_392', { game: 17 }, false],
  ['17.0.9', { game: 21 }, false],
  ['21', { game: 21 }, true],
  ['11.0.2', { game: 8, mods: 17 }, true],
  ['1.7.0_80', { game: 8 }, true],
  ['', { game: 17 }, true],
  ['1.8.0_51"\nOS_ARCH="i586', { game: 8 }, false],
  ['1.8.0_51"\nOS_ARCH="x86_64', { game: 8 }, true],
])('a custom Java "%s" for a game with the needs %j is taken: %s', (version, needs, isTaken) => {
  writeFileSync(path.join(home, 'jdk/release'), `IMPLEMENTOR="A"\nJAVA_VERSION="${version}"\n`);
  // The `release` file lies beside the real `bin`, not beside the link, so it is found only if the
  // link is followed. The path returned is still the chosen one.
  const javaPath = path.join(home, 'link', JAVA);
  const java = (majorVersion: number) => ({ component: '', majorVersion });
  // Without a need of their own, the mods need what the game needs. Java 11 is taken for game 8
  // with mods 17, so the mods' need alone refuses nothing.
  const { game, mods } = { mods: needs.game, ...needs };
  const asked = { javaVersion: java(mods), gameJavaVersion: java(game) };
  expect(customJavaFor({ javaPath }, asked)).toBe(isTaken ? javaPath : undefined);
});
