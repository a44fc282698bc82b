import fsPromises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Installations } from '../../../tests/installations.ts';
import { fileRecord, hashOf } from '../../../tests/services/archives.ts';
import { until } from '../../../tests/until.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { sha1File } from '../../base/files/hash.ts';
import {
  bringBackOwnFiles,
  republishedFiles,
} from '../../gamefiles/downloads/republished-files.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { GameRunner } from './game-runner.ts';

let installations: Installations;
beforeAll(async () => void (installations = await Installations.start()));
afterAll(() => installations.services.stop());
beforeEach(() => installations.reset());

test('what is published anew reaches installed versions, but only with all its files', async () => {
  const { services, instances } = installations;
  const versions = getVersionCache();
  const game = (await versions.findVanillaVersion('1.20.4'))!;
  const loaders = await versions.getModdedManifest('fabric');
  const loader = loaders.versions.find(({ minecraft }) => minecraft === game.id)!;
  const plain = await installations.create('Plain', game);
  const fabric = await installations.create('Fabric', loader);
  await installations.ended(plain);
  await installations.ended(fabric);

  /** The addresses of the asset indexes with which both instances can be played offline. */
  const playedOffline = async (): Promise<unknown[]> => {
    services.mojang.trouble('/', { status: 403 });
    const runner = new GameRunner({ java: getJavaRuntimeManager() });
    const indexes = [plain, fabric].map(async (id) => {
      expect(await runner.isInstalled(id)).toEqual({ installed: true });
      const version = (await instances.resolvePlayedVersion(id))!;
      await bringBackOwnFiles(version);
      const [index] = republishedFiles(version);
      expect(await sha1File(index!.path)).toBe(index!.expectedHash);
      return index!.url;
    });
    return Promise.all(indexes);
  };
  const old = await playedOffline();

  services.mojang.recover();
  await publishAnew('hiss');
  services.mojang.trouble('/resources', { status: 404 });
  await launch(fabric);
  expect(await playedOffline()).toEqual(old);

  services.mojang.recover();
  await publishAnew('growl');
  const disk = { ...(await fsPromises.statfs('.')), bsize: 1, blocks: 100, bavail: 'growl'.length };
  const space = vi.spyOn(fsPromises, 'statfs').mockResolvedValue(disk);
  syncBuiltinESMExports();
  await launch(fabric);
  space.mockRestore();
  syncBuiltinESMExports();
  expect(await playedOffline()).toEqual(old);

  services.mojang.recover();
  const url = await publishAnew('roar');
  await launch(fabric);
  expect(await playedOffline()).toEqual([url, url]);
});

async function launch(id: string): Promise<void> {
  getAccountManager().loginOffline('Tester');
  const runner = new GameRunner({ java: getJavaRuntimeManager() });
  await runner.launch(id);
  runner.stopAll();
  await until(() => expect(runner.getRunningCount()).toBe(0));
}

/** Publishes 1.20.4 with one more sound. Returns the address of its new asset index. */
async function publishAnew(sound: string): Promise<string> {
  const { mojang } = installations.services;
  const publish = (path: string, content: unknown) => {
    const bytes = Buffer.from(typeof content === 'string' ? content : JSON.stringify(content));
    mojang.get(path, bytes);
    return fileRecord(mojang.url + path, bytes);
  };
  const versions = getVersionCache();
  const manifest = await versions.getVanillaManifest({ refresh: true });
  const hash = hashOf(sound);
  publish(`/resources/${hash.slice(0, 2)}/${hash}`, sound);
  const objects = { [`minecraft/sounds/${sound}.ogg`]: { hash, size: sound.length } };
  const index = publish(`/v1/packages/${sound}/5.json`, { objects });
  const version = (await versions.readStoredVersion('1.20.4'))!;
  const { url, sha1 } = publish(`/v1/packages/${sound}/1.20.4.json`, {
    ...version,
    assetIndex: { ...version.assetIndex, ...index },
  });
  const listed = manifest.versions.map((entry) =>
    entry.id === version.id ? { ...entry, url, sha1 } : entry,
  );
  mojang.get('/mc/game/version_manifest_v2.json', { ...manifest, versions: listed });
  await versions.getVanillaManifest({ refresh: true });
  return index.url;
}
