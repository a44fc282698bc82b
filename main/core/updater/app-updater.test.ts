import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { fileDigest } from '../../base/files/hash.ts';
import { writeZip } from '../../base/files/zip-write.ts';
import { Installation } from '../../platform/installation.ts';
import { AppUpdater } from './app-updater.ts';
import { readRelease, releaseFileName, signRelease, writePublicKey } from './release.ts';

const { privateKey } = generateKeyPairSync('ed25519');
const publicKey = writePublicKey(privateKey);

test('an archive for whose content there was no place is not downloaded again', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'app-updater-'));
  const maker = await new StandIn('releases').start();
  try {
    const archive = path.join(folder, 'release.zip');
    const file = path.join(folder, 'file');
    writeFileSync(file, 'content');
    const names = [
      'dist/main/entry.js',
      `runtime/node${process.platform === 'win32' ? '.exe' : ''}`,
    ];
    await writeZip(
      names.map((name) => ({ kind: 'file', src: file, dest: `tarnwick/versions/2.0.0/${name}` })),
      archive,
    );
    maker.get('/release.zip', readFileSync(archive));
    const name = releaseFileName(process.platform, process.arch);
    const release = {
      version: '2.0.0',
      files: [{ url: 'release.zip', sha512: await fileDigest(archive, 'sha512') }],
    };
    maker.get(`/${name}`, { ...release, signature: signRelease(name, release, privateKey) });

    const versions = path.join(folder, 'versions');
    writeFileSync(versions, 'in the way');
    const updater = new AppUpdater({
      installation: new Installation(folder, '1.0.0'),
      version: '1.0.0',
      publicKey,
      cacheDir: path.join(folder, 'cache'),
    });
    updater.feed = `${maker.url}/`;
    await updater.checkForUpdates();
    await expect(updater.downloadUpdate()).rejects.toThrow(versions);

    rmSync(versions);
    mkdirSync(versions);
    await updater.downloadUpdate();
    expect(readdirSync(versions)).toEqual(['2.0.0']);
    expect(maker.requestsTo('/release.zip')).toHaveLength(1);
  } finally {
    await maker.stop();
    rmSync(folder, { recursive: true });
  }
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
