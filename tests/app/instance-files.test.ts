/*
 * Calls the program's API directly, with no player at the window, and checks both its answers and
 * the files on disk. Each test first writes what it needs into an instance's folder, then collects
 * a row of answers in one call and compares them in order. The program is shared by the tests, and
 * `initialize` in `beforeAll` has to run first, since they use the instances `latest-release` and
 * `latest-snapshot` without creating them. Failures are expected as answers with `success: false`,
 * not as thrown errors.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeLevelDat, writeNbt } from '../nbt.ts';
import { startServices, type Services } from '../services/all.ts';
import { GameServer } from '../services/game-server.ts';
import { Program } from './program.ts';

let services: Services;
let program: Program;

beforeAll(async () => {
  services = await startServices();
  program = await Program.start(services);
  await program.api((api) => api.instances.initialize());
});
afterAll(async () => {
  await program.remove();
  await services.stop();
});

function write(file: string, content: string | Buffer): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
}

test('worlds are listed, copied, moved and deleted', async () => {
  const level = writeLevelDat({ LevelName: 'Our Island', LastPlayed: 1_700_000_000_000n });
  write(program.inInstance('latest-release', 'saves/Island/level.dat'), level);
  // The awaits run from top to bottom, and each step relies on the last. The copy leaves its
  // source, so the move can follow, but finds the name taken and becomes `Island (2)`. The first
  // delete removes the copy, the second finds nothing, and the moved world alone remains.
  const answers = await program.api(async (api) => {
    const { worlds } = api.content;
    return [
      await worlds.listForInstance('latest-release'),
      await worlds.copy('latest-release', 'Island', 'latest-snapshot'),
      await worlds.move('latest-release', 'Island', 'latest-snapshot'),
      await worlds.delete('latest-snapshot', 'Island'),
      await worlds.delete('latest-snapshot', 'Island'),
    ];
  });
  expect(answers).toMatchObject([
    [{ folderName: 'Island', levelName: 'Our Island', locked: false }],
    { success: true, newFolderName: 'Island' },
    { success: true, newFolderName: 'Island (2)' },
    { success: true },
    { success: false, error: 'World not found' },
  ]);
  expect(readdirSync(program.inInstance('latest-snapshot', 'saves'))).toEqual(['Island (2)']);
});

test('saved servers are listed, and new and old ones answer', async () => {
  // `await using` shuts both servers down when the test ends, even if an expectation fails.
  await using modern = await GameServer.start({ status: { description: 'New' } });
  // The old form of answer is one string split at `§`: description, players online, places.
  // `Old§1§2` is thus expected as 1 of 2.
  await using legacy = await GameServer.start({ legacy: 'Old§1§2' });
  const servers = [{ name: 'Home', ip: modern.address }];
  write(program.inInstance('latest-release', 'servers.dat'), writeNbt({ servers }));
  const answers = await program.api(async (api, old: string) => {
    const [saved] = await api.content.servers.listForInstance('latest-release');
    // `Promise.all` keeps the order of the addresses, whichever server answers first. The bad
    // address has to resolve to a failure, since a rejection would lose the other two answers as
    // well.
    return Promise.all(
      [saved!.address, old, 'x:0'].map((each) => api.content.servers.status(each)),
    );
  }, legacy.address);
  expect(answers).toMatchObject([
    { success: true, status: { description: 'New', ping: expect.any(Number) } },
    { success: true, status: { description: 'Old', players: { online: 1, max: 2 } } },
    { success: false, error: 'Invalid port in server address: x:0' },
  ]);
});

test('files are imported, renamed and deleted, and screenshots listed and copied', async () => {
  const picture = sharp({ create: { width: 12, height: 8, channels: 3, background: 'red' } });
  write(
    program.inInstance('latest-release', 'screenshots/夜 1.png'),
    await picture.png().toBuffer(),
  );
  write(path.join(program.home, 'from outside.txt'), 'text');
  const answers = await program.api(
    async (api, source: string) => {
      const { instances } = api;
      const id = 'latest-release';
      // The file is imported, renamed and deleted in turn, so the list in between shows the new
      // name, with size 4 for the four bytes of `text`. The path with `..` leads out of the
      // instance and has to be refused. The picture's name has a space and a character beyond
      // ASCII, and has to come through listing and copying unchanged.
      return [
        await instances.importFiles(id, 'notes', [source]),
        await instances.renameFile(id, 'notes/from outside.txt', 'own.txt'),
        await instances.listFiles(id, 'notes'),
        await instances.deleteFile(id, 'notes/own.txt'),
        await instances.deleteFile(id, '../latest-snapshot'),
        await instances.listScreenshots(id),
        await instances.copyScreenshot(id, '夜 1.png'),
      ];
    },
    path.join(program.home, 'from outside.txt'),
  );
  expect(answers).toMatchObject([
    { imported: 1, errors: [] },
    { success: true },
    [{ name: 'own.txt', size: 4 }],
    { success: true },
    { success: false, error: 'invalid_path' },
    [{ name: '夜 1.png' }],
    { success: true },
  ]);
});

test('keys are read and saved for an old and a new version', async () => {
  const keys = await program.api(async (api) => {
    const { versions } = await api.versions.getVanilla();
    // Listening starts before `create`, so that an installation that ends quickly isn't missed.
    const installed = new Promise((resolve) => api.installation.onComplete(resolve));
    const versionEntry = versions.find(({ id }) => id === '1.12.2')!;
    await api.instances.create({ name: 'Old', icon: '', versionEntry });
    await installed;
    const save = async (id: string) => {
      const saved = await api.instances.saveKeybinds(id, { 'key.jump': 'key.keyboard.k' });
      const { basedOn, bindings } = await api.instances.getKeybinds(id);
      // Reads back what was just saved instead of trusting `success` alone.
      return [saved.success, basedOn, bindings.find((each) => each.id === 'key.jump')!.currentKey];
    };
    return [await save('old'), await save('latest-release')];
  });
  expect(keys).toEqual([
    [true, '1.12.2', 'key.keyboard.k'],
    [true, '1.20.4', 'key.keyboard.k'],
  ]);
  // The API speaks of `key.keyboard.k` for both versions, but the file of 1.12.2 holds the number
  // 37, so the name is translated on saving and again on reading.
  expect(readFileSync(program.inInstance('old', 'options.txt'), 'utf8')).toBe('key_key.jump:37\n');
});
