/*
 * Runs `extractNatives` on real zip files in a temporary folder that is made anew for each test
 * and deleted afterwards. The tests fix how it treats excluded, duplicate, missing, unreadable and
 * misplaced jars.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { writeZip } from '../../base/files/zip-write.ts';
import { extractNatives } from './extract-natives.ts';
import type { ResolvedNative } from './resolve-libraries.ts';

let folder: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'natives-'));
  // Only `folder` exists at this point, so the extraction has to create both levels of the target
  // itself.
  target = path.join(folder, 'bin', 'natives');
});
afterEach(() => rmSync(folder, { recursive: true }));

async function makeJar(name: string, files: Record<string, string>): Promise<void> {
  const entries = Object.entries(files).map(([dest, text]) => ({
    kind: 'data' as const,
    dest,
    data: Buffer.from(text),
  }));
  await writeZip(entries, path.join(folder, name));
}

const native = (jar: string, exclude?: string[]): ResolvedNative => ({
  name: `g:${jar}:1`,
  path: jar,
  artifact: { url: '', sha1: '', size: 0 },
  ...(exclude && { extractRules: { exclude } }),
});

it('unpacks what is there, without what a library excludes', async () => {
  await makeJar('a.jar', { 'a.so': 'a', 'shared.so': 'a', 'META-INF/MANIFEST.MF': '' });
  await makeJar('b.jar', { 'shared.so': 'b', 'sub/b.so': 'b' });
  // `missing.jar` is never written, and must be passed over without an error. The order counts
  // too: both jars hold `shared.so`, and `b.jar` comes last, so its text is the one expected
  // below.
  const natives = [native('a.jar', ['META-INF/']), native('missing.jar'), native('b.jar')];
  await extractNatives(natives, folder, target);
  expect(readdirSync(target, { recursive: true }).toSorted()).toEqual([
    'a.so',
    'shared.so',
    'sub',
    path.join('sub', 'b.so'),
  ]);
  expect(readFileSync(path.join(target, 'shared.so'), 'utf8')).toBe('b');
});

// One jar exists but isn't a zip, the other has a path that leads out of the library folder.
// Unlike a jar that is merely absent, both must reject.
it.each(['broken.jar', '../outside.jar'])('fails at %s and ends there', async (jar) => {
  await makeJar('last.jar', { 'last.so': '' });
  writeFileSync(path.join(folder, 'broken.jar'), 'no archive');
  const extraction = extractNatives([native(jar), native('last.jar')], folder, target);
  await expect(extraction).rejects.toMatchObject({
    code: 'NATIVE_EXTRACTION_FAILED',
    message: `Failed to extract native: g:${jar}:1`,
    cause: expect.any(Error),
  });
  // `last.jar` is a valid archive, so its file can be absent only because the extraction stopped
  // at the jar before it.
  expect(existsSync(path.join(target, 'last.so'))).toBe(false);
});
