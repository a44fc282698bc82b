/*
 * Runs `applyJarMods` against real archives on disk, once with a readable base jar and once with a
 * broken one. The second run depends on the jar that the first has left behind.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { zip } from '../../../tests/services/archives.ts';
import { readAllZipEntries } from '../../base/files/zip-read.ts';
import { writeZip, type ZipWriteEntry } from '../../base/files/zip-write.ts';
import { VERSIONS_DIR } from '../../core/paths.ts';
import { applyJarMods } from './jar-mods.ts';

const folderEntry = (dest: string): ZipWriteEntry => ({ kind: 'folder', dest });

it('lays jar mods over the game, the last one on top', async () => {
  const folder = path.join(VERSIONS_DIR, 'modded');
  const inFolder = (...names: string[]): string => path.join(folder, ...names);
  mkdirSync(inFolder('jarmods'), { recursive: true });
  const file = (dest: string) => ({ kind: 'data', dest, data: Buffer.from('base') }) as const;
  // The folder entry and the signature file take the two special paths of the merge: one is kept
  // as a folder, the other is dropped.
  const base = [file('a.class'), folderEntry('folder'), file('b.class'), file('META-INF/GAME.SF')];
  await writeZip(base, inFolder('modded.base.jar'));
  const first = await zip({ 'b.class': 'first', 'a.class': 'first' });
  writeFileSync(inFolder('jarmods', 'first.zip'), first);
  const second = { 'a.class': 'second', 'META-INF/mod.txt': 'kept', 'new.class': 'second' };
  writeFileSync(inFolder('jarmods', 'second.zip'), await zip(second));

  // A file may be given as a plain name or as an object, and the merge must accept both forms in
  // one list.
  const jarMods = { base: { url: '', sha1: '' }, files: ['first.zip', { file: 'second.zip' }] };
  const version = { jar: 'modded', jarMods } as unknown as ResolvedVersion;
  await applyJarMods(version);
  const merged = await readAllZipEntries(inFolder('modded.jar'));
  // A replaced entry keeps its first place, because setting an existing key of a Map doesn't move
  // it: `a.class` stays at the top with the content of the second mod. Only the base loses its
  // META-INF entries, so `META-INF/mod.txt` from a mod remains.
  expect(Array.from(merged, ([name, { data }]) => [name, data.toString()])).toEqual([
    ['a.class', 'second'],
    ['folder/', ''],
    ['b.class', 'first'],
    ['META-INF/mod.txt', 'kept'],
    ['new.class', 'second'],
  ]);
  expect(existsSync(inFolder('modded.base.jar'))).toBe(false);

  // Reading the base fails before anything is written or removed, so the earlier `modded.jar`
  // keeps its five entries and the base stays in place.
  writeFileSync(inFolder('modded.base.jar'), 'no archive');
  await expect(applyJarMods(version)).rejects.toThrow();
  expect(readdirSync(folder).sort()).toEqual(['jarmods', 'modded.base.jar', 'modded.jar']);
  expect((await readAllZipEntries(inFolder('modded.jar'))).size).toBe(5);
});
