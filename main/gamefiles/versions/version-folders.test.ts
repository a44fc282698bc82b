/*
 * Checks on real files how version folders are told apart, marked and followed along
 * `inheritsFrom`. Each test gets a fresh temporary game folder, fills it through `addVersion`, and
 * then calls the functions with that folder's path, so the launcher's own versions folder is never
 * touched. The folder is removed after each test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { findAssetIndexInChain, findVersionJsonPath, versionsIn } from './other-game-folder.ts';
import {
  isVersionManaged,
  listLocalVersions,
  markVersionChainManaged,
  markVersionManaged,
  rootOfVersionChain,
  unmarkVersionManaged,
} from './version-folders.ts';

let gameDir: string;
let versionsDir: string;

beforeEach(() => {
  gameDir = mkdtempSync(path.join(tmpdir(), 'game-'));
  // Only the path is set here. The folder itself appears with the first `addVersion`, so a test
  // can also start without one.
  versionsDir = path.join(gameDir, 'versions');
});
afterEach(() => rmSync(gameDir, { recursive: true }));

/**
 * A text is written as it is, which allows broken JSON; an object is serialised. The folder's name
 * and the id inside may differ.
 */
function addVersion(folder: string, content: object | string): string {
  const file = path.join(versionsDir, folder, `${folder}.json`);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  return file;
}

test('local versions are those that the launcher did not write', async () => {
  expect(await listLocalVersions(versionsDir)).toEqual([]);
  // The folder's name becomes the listed id, not the "other" inside, because later lookups build
  // their path from it.
  addVersion('client', { id: 'other', type: 'old_beta', releaseTime: '2011' });
  addVersion('plain', { id: 'plain' });
  addVersion('with $ign', { id: 'with $ign' });
  addVersion('odd', { id: 'odd', type: 7, time: {}, releaseTime: [[]] });
  addVersion('damaged', '{');
  addVersion('nameless', {});
  addVersion('ours', { id: 'ours' });
  markVersionManaged('ours', versionsDir);
  expect(await listLocalVersions(versionsDir)).toEqual([
    { id: 'client', type: 'old_beta', url: 'local:client', time: '', releaseTime: '2011' },
    { id: 'odd', type: 'custom', url: 'local:odd', time: '', releaseTime: '' },
    { id: 'plain', type: 'custom', url: 'local:plain', time: '', releaseTime: '' },
  ]);
  unmarkVersionManaged('ours', versionsDir);
  expect((await listLocalVersions(versionsDir)).map(({ id }) => id)).toContain('ours');
});

test('a version and those that it extends are marked, but only the launcher’s own', async () => {
  addVersion('loader', { id: 'loader', inheritsFrom: 'middle' });
  addVersion('middle', { id: 'middle', inheritsFrom: '1.20.4' });
  // Closes a circle: the walk goes loader, middle, 1.20.4, and stops when it meets "loader" again.
  // "middle" gets no mark, yet the walk still passes through it.
  addVersion('1.20.4', { id: '1.20.4', inheritsFrom: 'loader' });
  await markVersionChainManaged('loader', (id) => id !== 'middle', versionsDir);
  const managed = (id: string) => isVersionManaged(id, versionsDir);
  expect(['loader', 'middle', '1.20.4'].map(managed)).toEqual([true, false, true]);
});

test('versions of another launcher are found by folder or by id, and followed to their root', async () => {
  const assetIndex = { id: '5', url: '', sha1: '', size: 1 };
  const usual = addVersion('usual', { id: 'usual', inheritsFrom: 'renamed' });
  const renamed = addVersion('My Version', { id: 'renamed', inheritsFrom: '1.20.4', assetIndex });
  addVersion('circle', { id: 'circle', inheritsFrom: 'circle' });
  addVersion('evil', { id: 'evil', inheritsFrom: '../..' });
  // It names no parent, so the expected root "1.6.4" has to come from the reader that `versionsIn`
  // supplies: the walk itself only takes over `inheritsFrom`.
  addVersion('1.6.4-Forge9.11.1.965', { id: '1.6.4-Forge9.11.1.965' });

  expect(await findVersionJsonPath(gameDir, 'usual')).toBe(usual);
  expect(await findVersionJsonPath(gameDir, 'renamed')).toBe(renamed);
  expect(await findVersionJsonPath(gameDir, 'missing')).toBeUndefined();
  expect(await findAssetIndexInChain(gameDir, 'usual')).toEqual(assetIndex);
  expect(await findAssetIndexInChain(gameDir, 'evil')).toBeUndefined();
  const starts = ['usual', 'circle', 'evil', 'missing', '1.6.4-Forge9.11.1.965'];
  // A root needs no description: "1.20.4" has no folder here, and "../.." is returned as named but
  // never read.
  expect(
    await Promise.all(starts.map((id) => rootOfVersionChain(id, versionsIn(gameDir)))),
  ).toEqual(['1.20.4', 'circle', '../..', 'missing', '1.6.4']);
});
