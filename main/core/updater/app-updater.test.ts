import { spawnSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { fileDigest } from '../../base/files/hash.ts';
import { hiddenName } from '../../base/files/whole-folders.ts';
import { writeZip } from '../../base/files/zip-write.ts';
import { Installation } from '../../platform/installation.ts';
import { AppUpdater } from './app-updater.ts';
import { readRelease, releaseFileName, signRelease, writePublicKey } from './release.ts';
import { unpackVersion } from './unpack-version.ts';

const { privateKey } = generateKeyPairSync('ed25519');
const publicKey = writePublicKey(privateKey);

let folder: string;
let versions: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'app-updater-'));
  versions = path.join(folder, 'versions');
});
afterEach(() => rmSync(folder, { recursive: true }));

function run(version: string): { installation: Installation; updater: AppUpdater } {
  const installation = new Installation(folder, version);
  const cacheDir = path.join(folder, `cache-of-${version}`);
  return { installation, updater: new AppUpdater({ installation, version, publicKey, cacheDir }) };
}

async function writeArchive(): Promise<string> {
  const archive = path.join(folder, 'release.zip');
  const file = path.join(folder, 'file');
  writeFileSync(file, 'content');
  const names = ['dist/main/entry.js', `runtime/node${process.platform === 'win32' ? '.exe' : ''}`];
  await writeZip(
    names.map((name) => ({
      kind: 'file',
      src: file,
      dest: `tarnwick-launcher/versions/2.0.0/${name}`,
    })),
    archive,
  );
  return archive;
}

test('an archive for whose content there was no place is not downloaded again', async () => {
  const maker = await new StandIn('releases').start();
  try {
    const archive = await writeArchive();
    maker.get('/release.zip', readFileSync(archive));
    const name = releaseFileName(process.platform, process.arch);
    const release = {
      version: '2.0.0',
      files: [{ url: 'release.zip', sha512: await fileDigest(archive, 'sha512') }],
    };
    maker.get(`/${name}`, { ...release, signature: signRelease(name, release, privateKey) });

    writeFileSync(versions, 'in the way');
    const { updater } = run('1.0.0');
    updater.feed = `${maker.url}/`;
    await updater.checkForUpdates();
    await expect(updater.downloadUpdate()).rejects.toThrow(versions);

    rmSync(versions);
    mkdirSync(versions);
    await updater.downloadUpdate();
    expect(readdirSync(versions)).toEqual(['2.0.0']);
    expect(maker.requestsTo('/release.zip')).toHaveLength(1);

    // The player has unpacked a newer one over the running one.
    const current = path.join(folder, 'current');
    writeFileSync(current, '2.1.0');
    expect(updater.install()).toBe(true);

    // Another user of the computer has updated further.
    rmSync(path.join(versions, '2.0.0'), { recursive: true });
    expect([updater.staged, updater.install()]).toEqual([undefined, false]);
    expect(readFileSync(current, 'utf8')).toBe('2.1.0');

    // An intruder on the server offers the old release, whose signature is real, to a newer version.
    const { updater: newer } = run('2.1.0');
    newer.feed = updater.feed;
    await newer.checkForUpdates();
    await expect(newer.downloadUpdate()).rejects.toThrow('No release was found');
  } finally {
    await maker.stop();
  }
});

test('two users who update at the same time get one whole version', async () => {
  // The power has gone while an earlier one was unpacked.
  mkdirSync(hiddenName(versions, 'unfinished'), { recursive: true });
  const archive = await writeArchive();
  await Promise.all([1, 2, 3].map(() => unpackVersion(archive, '2.0.0', versions)));
  expect(readdirSync(versions)).toEqual(['2.0.0']);
  expect(readdirSync(path.join(versions, '2.0.0')).sort()).toEqual(['dist', 'runtime']);
});

test('an update leaves the version that another user still runs', async () => {
  for (const version of ['1.0.0', '1.1.0', '2.0.0']) {
    mkdirSync(path.join(versions, version, 'dist'), { recursive: true });
  }
  writeFileSync(path.join(folder, 'current'), '2.0.0\n');
  const ended = spawnSync(process.execPath, ['--version']).pid;
  writeFileSync(path.join(folder, `run-${ended}`), '1.0.0\n');
  run('1.1.0').installation.noteRun();
  await run('2.0.0').updater.removeOldVersions();
  expect(readdirSync(versions).sort()).toEqual(['1.1.0', '2.0.0']);
  run('2.0.0').installation.noteRun();
  expect(readdirSync(folder).sort()).toEqual(['current', `run-${process.pid}`, 'versions']);
});

test('the game’s versions stay where a player has unpacked the program among them', async () => {
  mkdirSync(path.join(versions, '1.20.1/saves'), { recursive: true });
  writeFileSync(path.join(folder, 'current'), '2.0.0\n');
  const { updater } = run('2.0.0');
  await updater.removeOldVersions();
  await updater.clear();
  expect(readdirSync(versions)).toEqual(['1.20.1']);
});

test('a run is noted also where the notes of others can’t be removed', () => {
  // Removing it as a file fails.
  mkdirSync(path.join(folder, 'run-999999999'));
  run('1.1.0').installation.noteRun();
  expect(readdirSync(folder)).toContain(`run-${process.pid}`);
});

test('only what the maker has signed is a release', () => {
  const name = 'release-linux-x64.json';
  const release = { version: '2.0.0', files: [{ url: 'a.zip', sha512: 'aa' }] };
  const signed = { ...release, signature: signRelease(name, release, privateKey) };
  expect(readRelease(name, signed, publicKey)).toEqual(release);

  const stranger = generateKeyPairSync('ed25519').privateKey;
  const fakes: [string, object][] = [
    [name, release],
    [name, { ...signed, signature: '' }],
    [name, { ...release, signature: signRelease(name, release, stranger) }],
    [name, { ...signed, version: '2.0.1' }],
    [name, { ...signed, files: [{ url: 'a.zip', sha512: 'bb' }] }],
    [name, { ...signed, files: [{ url: 'b.zip', sha512: 'bb' }, ...release.files] }],
    ['release-win32-x64.json', signed],
  ];
  for (const [asked, fake] of fakes) {
    expect(() => readRelease(asked, fake, publicKey)).toThrow('signature');
  }
});
