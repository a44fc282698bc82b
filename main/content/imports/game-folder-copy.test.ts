/*
 * Checks which entries the import rules keep, and how copying treats lock files, files that
 * already exist and a disk with too little room. The rules are tested with tables of names. The
 * copies run on real temporary folders, and only the amount of free space is faked.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import fsPromises from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { spyInModules } from '../../../tests/builtin-spies.ts';
import {
  copyGameData,
  copyGameFolder,
  isCopiedInstanceEntry,
  keepForCurseforgeImport,
  keepForMmcImport,
  keepForModrinthImport,
} from './game-folder-copy.ts';

// The two flags are the results for 'fabric' and for 'vanilla'. "versions" is in neither set of
// shared names, so it is refused for both.
it.each([
  ['saves', true, true],
  ['backups', true, true],
  ['mods', true, false],
  ['kubejs', true, false],
  ['replay_recordings', true, false],
  ['flashback', true, false],
  ['XaeroWaypoints', true, false],
  ['versions', false, false],
])('imports from a shared folder take %s if modded: %s, if plain: %s', (name, modded, plain) => {
  expect(isCopiedInstanceEntry(name, 'fabric')).toBe(modded);
  expect(isCopiedInstanceEntry(name, 'vanilla')).toBe(plain);
});

// The three results follow the order of `rules`. Names are compared with their letter case, so
// "Logs" passes where "logs" doesn't, but the ".log" ending is matched in any case. That ending
// counts only for files, which is why a folder called "old.log" is kept.
it.each([
  ['saves', true, [true, true, true]],
  ['logs', true, [false, false, false]],
  ['Logs', true, [true, true, true]],
  ['latest.LOG', false, [false, false, false]],
  ['old.log', true, [true, true, true]],
  ['manifest.json', false, [false, true, true]],
  ['profile.json', false, [true, false, true]],
  ['.fabric', true, [true, false, false]],
])('CurseForge, Modrinth, MultiMC imports keep %s (folder: %s): %j', (name, isFolder, expected) => {
  const rules = [keepForCurseforgeImport, keepForModrinthImport, keepForMmcImport];
  expect(rules.map((keep) => keep(name, { isFolder }))).toEqual(expected);
});

it('copies a world without its lock, and replaces no file that is there', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'copy-'));
  const write = (file: string, text: string): void => {
    mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
    writeFileSync(path.join(folder, file), text);
  };
  // "level.dat" is on both sides with different text, so its final text shows which one survived.
  // The region file is only in the source and shows that the existing world folder is still filled
  // up.
  write('from/World/level.dat', 'theirs');
  write('from/World/session.lock', '');
  write('from/World/region/r.0.0.mca', 'theirs');
  write('to/World/level.dat', 'mine');
  const [source, destination] = [path.join(folder, 'from'), path.join(folder, 'to')];
  await copyGameData([{ source, destination }]);
  expect(readdirSync(path.join(folder, 'to', 'World')).sort()).toEqual(['level.dat', 'region']);
  expect(readFileSync(path.join(folder, 'to', 'World', 'level.dat'), 'utf8')).toBe('mine');
  rmSync(folder, { recursive: true });
});

it('copies nothing of a game folder that is larger than the free space', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'copy-'));
  const [source, target] = [path.join(folder, 'from'), path.join(folder, 'to')];
  for (const name of [source, target]) mkdirSync(name);
  writeFileSync(path.join(source, 'options.txt'), 'x'.repeat(6));
  writeFileSync(path.join(source, 'servers.dat'), 'x'.repeat(5));
  // The two files have 6 + 5 = 11 bytes. With a block size of 1, `bavail` counts bytes, so 10 is
  // one byte short and 11 is just enough. The real values are read before `statfs` is replaced.
  const disk = { ...(await fsPromises.statfs(folder)), bsize: 1, blocks: 100 };
  // Registered before the first assertion, so the folder is removed even if one fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const space = vi.spyOn(fsPromises, 'statfs').mockResolvedValue({ ...disk, bavail: 10 });
  spyInModules(space);
  const { signal } = new AbortController();
  const copy = () =>
    copyGameFolder({ source, target, keep: () => true, onEntry: () => {}, signal });
  await expect(copy()).rejects.toMatchObject({ code: 'ENOSPC' });
  // Either file alone would fit into 10 bytes, so an empty target shows that the total is checked
  // before the first file is written.
  expect(readdirSync(target)).toEqual([]);
  space.mockResolvedValue({ ...disk, bavail: 11 });
  await copy();
  expect(readdirSync(target)).toHaveLength(2);
});
