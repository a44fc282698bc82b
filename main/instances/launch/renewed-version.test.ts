/*
 * Tests that a game version published a second time reaches installed instances, and that a
 * half-finished update leaves the old state playable. A plain and a Fabric instance of the same
 * version are installed once, then the version is published twice: first while its files can't be
 * downloaded, then with everything in reach. After each launch the test cuts off the service and
 * checks which logging configuration both instances would be played with. The steps build on each
 * other, so their order matters.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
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
  // Takes a loader for the same game version, so that both instances rest on one description and a
  // new one concerns both.
  const loader = loaders.versions.find(({ minecraft }) => minecraft === game.id)!;
  const plain = await installations.create('Plain', game);
  const fabric = await installations.create('Fabric', loader);
  await installations.ended(plain);
  await installations.ended(fabric);

  /** The addresses of the logging configurations with which both instances can be played offline. */
  const playedOffline = async (): Promise<unknown[]> => {
    // The service refuses its answers from here on, so whatever is checked below must come from
    // the disk. It stays so until recover() is called.
    services.mojang.trouble('/', { status: 403 });
    const runner = new GameRunner({ java: getJavaRuntimeManager() });
    const configs = [plain, fabric].map(async (id) => {
      expect(await runner.isInstalled(id)).toEqual({ installed: true });
      const version = (await instances.resolvePlayedVersion(id))!;
      // Has to come before the hashes are compared: it puts the files that this version expects
      // back in their places.
      await bringBackOwnFiles(version);
      for (const file of republishedFiles(version)) {
        expect(await sha1File(file.path)).toBe(file.expectedHash);
      }
      // Tells the editions apart, as each publication puts its configuration at an address of its
      // own.
      return version.logging!.client!.file.url;
    });
    return Promise.all(configs);
  };
  const old = await playedOffline();

  services.mojang.recover();
  await publishAnew('first');
  // The manifest and the new description can still be loaded, but the configuration can't. The
  // launch must succeed all the same, with the old files.
  services.mojang.trouble('/v1/objects', { status: 404 });
  await launch(fabric);
  expect(await playedOffline()).toEqual(old);

  services.mojang.recover();
  const url = await publishAnew('second');
  // Launches just the Fabric instance. The plain one must follow, as it shares the game version.
  await launch(fabric);
  expect(await playedOffline()).toEqual([url, url]);
});

async function launch(id: string): Promise<void> {
  getAccountManager().loginOffline('Tester');
  const runner = new GameRunner({ java: getJavaRuntimeManager() });
  await runner.launch(id);
  runner.stopAll();
  // Stopping takes effect later, when the process has ended. Waiting here keeps a running game out
  // of the next step.
  await until(() => expect(runner.getRunningCount()).toBe(0));
}

/**
 * Publishes 1.20.4 with another logging configuration, and with assets that nobody should need.
 * Returns the address of the configuration.
 */
async function publishAnew(name: string): Promise<string> {
  const { mojang } = installations.services;
  const publish = (path: string, content: string) => {
    const bytes = Buffer.from(content);
    mojang.get(path, bytes);
    return fileRecord(mojang.url + path, bytes);
  };
  const versions = getVersionCache();
  const manifest = await versions.getVanillaManifest({ refresh: true });
  // Starts from the stored description, so everything but the asset index and the logging
  // configuration stays the same.
  const version = (await versions.readStoredVersion('1.20.4'))!;
  const { client } = version.logging!;
  const config = publish(`/v1/objects/${name}.xml`, `<Configuration name="${name}"/>`);
  const description = {
    ...version,
    assetIndex: { ...version.assetIndex, sha1: hashOf(name) },
    logging: { client: { ...client, file: { ...client!.file, ...config } } },
  };
  // The files form a chain: the description holds the hash of the configuration, and the manifest
  // the hash of the description. They are therefore made in this order, from the inside out.
  const { url, sha1 } = publish(`/v1/packages/${name}.json`, JSON.stringify(description));
  const listed = manifest.versions.map((entry) =>
    entry.id === version.id ? { ...entry, url, sha1 } : entry,
  );
  mojang.get('/mc/game/version_manifest_v2.json', { ...manifest, versions: listed });
  // Loads the changed manifest at once, so that the next launch already knows of the new
  // description.
  await versions.getVanillaManifest({ refresh: true });
  return config.url;
}
