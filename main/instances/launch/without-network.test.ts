/*
 * Checks what can still be installed and played when the download services answer with errors or
 * not at all. One `Installations` serves all the tests and is reset before each: a test spoils
 * paths of its services with `trouble`, then asks the installer, the instances or a `GameRunner`
 * what is left. Two scenarios need an older version on disk while a newer one is due, which
 * `installYesterdaysVersion` sets up. There the order of calls matters, as the same question gets
 * another answer once a service fails or time passes.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Installations } from '../../../tests/installations.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import type { Trouble } from '../../../tests/services/server.ts';
import { until } from '../../../tests/until.ts';
import { getAccountManager } from '../../accounts/signin/account-manager.ts';
import { sha1File } from '../../base/files/hash.ts';
import {
  bringBackOwnFiles,
  republishedFiles,
} from '../../gamefiles/downloads/republished-files.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { getVersionResolver } from '../../gamefiles/versions/version-resolver.ts';
import { registerStorageRequests } from '../storage/requests.ts';
import { GameRunner, registerGameRunner } from './game-runner.ts';
import { installOrRepairInstance } from './repair-instance.ts';

const id = 'latest-release';
let installations: Installations;
beforeAll(async () => void (installations = await Installations.start()));
afterAll(() => installations.services.stop());
beforeEach(() => installations.reset());

test('a first installation says that the service is out of order, and can be tried again', async () => {
  const { services, ends } = installations;
  services.mojang.trouble('/mc/game', { status: 503 });
  expect(await installOrRepairInstance(id, 'install')).toMatchObject({ surfaced: true });
  // `toMatchObject` compares the length of arrays too, so the failure must be reported exactly
  // once.
  expect(ends).toMatchObject([
    { installFailure: { reason: 'http', status: 503, retryable: true } },
  ]);
});

test.each<[string, Trouble]>([
  ['are out of order', { status: 503 }],
  ['are silent', 'hang'],
])('yesterday’s version is played while the new one’s files %s', async (_, trouble) => {
  const { services, instances } = installations;
  await installYesterdaysVersion();
  // Makes a new runner for each question, so that the second answer can't rest on state held by
  // the first runner.
  const isInstalled = async () => {
    const runner = new GameRunner({ java: getJavaRuntimeManager() });
    return (await runner.isInstalled(id)).installed;
  };
  // 1.20.1 is on disk but 1.20.4 is due, so the instance counts as not installed as long as the
  // newer files can be had.
  expect(await isInstalled()).toBe(false);
  services.mojang.trouble('/v1/objects/1.20.4', trouble);
  expect(await isInstalled()).toBe(true);
  expect(await instances.resolvePlayedVersion(id)).toMatchObject({ id: '1.20.1' });
});

test('yesterday’s version is played for a while after the new one could not be installed', async () => {
  const { services, instances, api } = installations;
  await installYesterdaysVersion();
  const clock = new ManualClock();
  // Here one runner answers all the questions: what it says must change with the failed
  // installation and with the clock that the test moves.
  const runner = new GameRunner({ java: getJavaRuntimeManager(), clock });
  registerGameRunner(() => runner);
  const isInstalled = async () => (await runner.isInstalled(id)).installed;
  const shown = () => api.instances.getDefaultVersionId(id);
  expect(await isInstalled()).toBe(false);
  expect(await shown()).toBe('1.20.4');
  services.mojang.trouble('/v1/objects/1.20.4', { status: 404 });
  expect(await installOrRepairInstance(id, 'install')).toMatchObject({ success: false });
  // The service works again before the question is repeated. So the fallback to 1.20.1 must come
  // from the earlier failure, not from a request that fails now.
  services.mojang.recover();
  expect(await isInstalled()).toBe(true);
  expect(await instances.resolvePlayedVersion(id)).toMatchObject({ id: '1.20.1' });
  expect(await shown()).toBe('1.20.1');
  // After these 600,000 ms the failure must no longer count: 1.20.4 is due again, and so the
  // instance is not installed.
  clock.advance(10 * 60_000);
  expect(await isInstalled()).toBe(false);
  expect(await shown()).toBe('1.20.4');
});

test('who clears the versions and installs again can play without the network', async () => {
  const { services, instances, api } = installations;
  registerStorageRequests();
  expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
  expect(await api.storage.clearShared('versions')).toEqual({ success: true });
  expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
  // As after the next start.
  getVersionCache().clearCache();
  services.mojang.trouble('/', { status: 503 });
  expect(await instances.resolvePlayedVersion(id)).toMatchObject({ id: '1.20.4' });
});

test('versions whose files share a name get their own back, also after an installation that failed', async () => {
  const { services, instances, ends } = installations;
  const { versions } = await getVersionCache().getVanillaManifest();
  // Waits until the installation has ended, well or badly. The two are told apart later by `ends`,
  // where a success stands as the bare instance id.
  const install = async (gameVersion: string): Promise<string> => {
    const entry = versions.find((version) => version.id === gameVersion)!;
    const instanceId = await installations.create(gameVersion, entry);
    await installations.ended(instanceId);
    return instanceId;
  };
  // Gives one answer per republished file: false means that the file at that path has another
  // checksum than this version expects.
  const hasOwnFiles = async (instanceId: string): Promise<boolean[]> => {
    const version = (await instances.resolveInstanceVersion(instanceId))!;
    const files = republishedFiles(version);
    return Promise.all(
      files.map(async (file) => (await sha1File(file.path)) === file.expectedHash),
    );
  };
  const complete = await install('1.20.4');
  services.mojang.trouble('/resources', { status: 404 });
  const broken = await install('1.20.1');
  expect(ends).toMatchObject([complete, { instanceId: broken, failure: { failed: 1 } }]);
  // The installation of 1.20.1 failed, yet it has already replaced both files that 1.20.4 shares
  // with it by name.
  expect(await hasOwnFiles(complete)).toEqual([false, false]);

  // With the service silent, the launch must bring back the files of 1.20.4 from what is on disk.
  services.mojang.trouble('/', 'hang');
  getAccountManager().loginOffline('Tester');
  const runner = new GameRunner({ java: getJavaRuntimeManager() });
  expect(await runner.isInstalled(complete)).toEqual({ installed: true });
  await runner.launch(complete);
  expect(await hasOwnFiles(complete)).toEqual([true, true]);
  runner.stopAll();
  // The game's process ends some time after `stopAll`, so the test waits before it changes the
  // shared files again.
  await until(() => expect(runner.getRunningCount()).toBe(0));

  // This instance was never fully installed, so the files are brought back directly and not by a
  // launch.
  await bringBackOwnFiles((await instances.resolveInstanceVersion(broken))!);
  expect(await hasOwnFiles(broken)).toEqual([true, true]);
});

async function installYesterdaysVersion(): Promise<void> {
  const versions = getVersionCache();
  const entry = (await versions.findVanillaVersion('1.20.1'))!;
  const older = await getVersionResolver().resolve(await versions.getVersionJson(entry), versions);
  // Only the next question for the version to install gets the older one. The installation below
  // uses that answer up, and later questions find the newer version again.
  vi.spyOn(installations.instances, 'findVersionToInstall').mockResolvedValueOnce(older);
  const installing = installations.installer.installVanilla({ instanceId: id });
  expect(await installing).toMatchObject({ success: true });
}
