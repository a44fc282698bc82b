import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { StandIn } from '../../../tests/services/server.ts';
import { fileDigest } from '../../base/files/hash.ts';
import { writeZip } from '../../base/files/zip-write.ts';
import { Installation } from '../../platform/installation.ts';
import { AppUpdater, releaseFileName } from './app-updater.ts';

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
    maker.get(`/${releaseFileName(process.platform, process.arch)}`, {
      version: '2.0.0',
      files: [{ url: 'release.zip', sha512: await fileDigest(archive, 'sha512') }],
    });

    const versions = path.join(folder, 'versions');
    writeFileSync(versions, 'in the way');
    const updater = new AppUpdater({
      installation: new Installation(folder, '1.0.0'),
      version: '1.0.0',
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
