/*
 * Runs a `JavaRuntimeManager` through whole installations, checks, updates and deletions against
 * test services that are started once for all tests. Each test gets an empty temporary folder,
 * settings put back to their defaults and a new manager. A test uses `trouble` to make a service
 * answer badly, and `afterEach` takes that back. Time passes only when a test moves `now`, and
 * `newManager` plays the part of a restart on the same folder.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Api } from '../../../bridge/api.ts';
import { defaultSettings } from '../../../bridge/default-settings.ts';
import { intelRuntime } from '../../../bridge/intel-runtimes.ts';
import { gamesThatRun } from '../../../tests/games.ts';
import { openPage } from '../../../tests/page.ts';
import { startServices, type Services } from '../../../tests/services/all.ts';
import { replaceEndpoints } from '../../core/endpoints.ts';
import { provideGames, provideInstances, type Instances } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { DownloadJob } from '../downloads/job.ts';
import type { Platform } from '../libraries/platform.ts';
import { registerJavaRequests } from './requests.ts';
import { JavaRuntimeManager } from './runtime-manager.ts';

/**
 * A fixed platform rather than the machine's own, so that folders are named `linux` wherever the
 * tests run.
 */
const LINUX = { os: 'linux', arch: 'x64', version: '6.1' } as const;
const GAMMA = 'java-runtime-gamma';
const REFUSED = { status: 403 };
const HOUR = 3_600_000;

let services: Services;
let home: string;
let runtimeDir: string;
let page: Api;
/**
 * The managers from `newManager` read this through a closure, so adding to it also moves the clock
 * of a manager that already exists.
 */
let now: number;
let java: JavaRuntimeManager;

beforeAll(async () => {
  services = await startServices();
  // Has to come before the first manager asks for anything, or its requests would go to the real
  // services.
  replaceEndpoints(services.endpoints);
});
afterAll(() => services.stop());

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'java-'));
  // So deep that "../.." leads to `home`: a faulty launcher must not delete what lies around it.
  runtimeDir = path.join(home, 'data/runtime');
  mkdirSync(runtimeDir, { recursive: true });
  now = Date.now();
  // Overwrites the fields of the shared object in place, because the code under test has imported
  // that same object.
  Object.assign(appSettings, defaultSettings('linux'));
  page = openPage(new RecordingPlatform());
  java = newManager();
});
afterEach(() => {
  services.mojang.recover();
  services.foojay.recover();
  rmSync(home, { recursive: true });
});

/** As after a new start of the program. */
function newManager(platform: Platform = LINUX) {
  return new JavaRuntimeManager({ runtimeDir, platform, now: () => now });
}

/**
 * The component's name occurs twice in the path:
 * `java-runtime-gamma/linux/java-runtime-gamma/bin/java`. The version, the provider record and the
 * integrity manifest lie one level higher, beside the runtime's own files.
 */
const inRuntime = (...parts: string[]) => path.join(runtimeDir, GAMMA, 'linux', GAMMA, ...parts);

/**
 * Without a record the answer is `mojang`, even when nothing is installed. Tests therefore check
 * first that the installation succeeded.
 */
const providerOf = (component: string) =>
  java.getInstalledProviderMetadata(component)?.provider ?? 'mojang';

describe('where a runtime comes from', () => {
  // Each row holds the chosen source, the general preference for third parties and the expected
  // provider. The last row shows that a choice for one major version outweighs the general
  // preference.
  test.each([
    ['auto', true, 'temurin'],
    ['auto', false, 'mojang'],
    ['mojang', true, 'mojang'],
    ['zulu', false, 'zulu'],
  ] as const)('source %s, third parties first (%s): %s', async (source, third, provider) => {
    appSettings.preferThirdPartyJava = third;
    // 17 is the major version of `GAMMA`. The source `auto` is tested as the lack of an entry,
    // which is how the settings express it.
    if (source !== 'auto') appSettings.javaSourceOverrides = { 17: source };
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    expect(providerOf(GAMMA)).toBe(provider);
    expect(java.getInstalledVersion(GAMMA)).toMatch(/^17\./);
    const executable = java.getExecutablePath(GAMMA)!;
    // `execFileSync` throws when the program can't be started or ends with an error, so this
    // proves that the installed file really runs.
    expect(() => execFileSync(executable, ['-version'], { stdio: 'ignore' })).not.toThrow();
    // Installed anew, it stays what it is.
    appSettings.javaSourceOverrides = {};
    // By the settings alone, the third row would now get `temurin` and the last one `mojang`. The
    // installed runtime has to outweigh them.
    await java.downloadComponent(GAMMA);
    expect(providerOf(GAMMA)).toBe(provider);
  });

  const intel = { vendorId: 0x8086, driverVersion: '9.17.10.4459' };
  const software = { vendorId: 0x1414, driverVersion: '10.0.19041.3636' };
  // Only the first row expects the game vendor's build: an old driver, with nothing beside it but
  // the software card. A second real card, a newer driver or an empty list each lead to the
  // catalogue.
  test.each([
    ['mojang', [intel, software]],
    ['disco', [intel, { vendorId: 0x10de, driverVersion: '9.18.13.697' }]],
    ['disco', [{ vendorId: 0x8086, driverVersion: '10.18.10.5161' }]],
    ['disco', []],
  ])('Java 8 for Windows comes from %s with the graphics cards %j', async (source, cards) => {
    const { DISCO_API_BASE, JAVA_RUNTIME_MANIFEST_URL } = services.endpoints;
    const fetchJson = async (url: string) => (await fetch(url)).json();
    // The Linux builds are fetched before `trouble` replaces the answer for this path. They then
    // stand in for Windows builds, which is enough because the test asks for the source and
    // installs nothing.
    const builds = await fetchJson(`${DISCO_API_BASE}/packages?version=8&operating_system=linux`);
    services.foojay.trouble('/disco/v3.0/packages', { body: builds });
    const { linux } = (await fetchJson(JAVA_RUNTIME_MANIFEST_URL!)) as { linux: object };
    // `windows-x64` is the key that `runtimePlatformKey` gives for the platform of this test;
    // under any other key the vendor would seem to have no runtime.
    services.mojang.trouble('/java/all.json', { body: { 'windows-x64': linux } });
    const platform = new RecordingPlatform();
    platform.system.gpus = cards.map((card) => {
      return { ...card, deviceId: 1, vendor: '', name: '', active: true };
    });
    setPlatform(platform);
    java = newManager({ os: 'windows', arch: 'x64', version: '10.0' });
    expect(await java.getInstallSource('jre-legacy')).toBe(source);
  });

  test('a machine without runtimes of the game vendor gets one all the same', async () => {
    // The table of platform keys has no entry for Linux on ARM, so the vendor's list can't match
    // and the runtime has to come from a third party.
    java = newManager({ os: 'linux', arch: 'arm64', version: '6.1' });
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    // Now the third parties fail too. Another component is used, one that isn't installed yet, and
    // the error must name both the platform and the key that was looked for.
    services.foojay.trouble('/', REFUSED);
    expect(await java.downloadComponent('java-runtime-delta')).toMatchObject({
      success: false,
      error:
        'Java component java-runtime-delta is not available for linux arm64 ' +
        '(mojang key: linux-arm64-unsupported)',
    });
  });

  test('a runtime that has just come out can be installed a few minutes later', async () => {
    // The last argument limits the trouble to one answer. The second installation gets the
    // ordinary list without a call of `recover`.
    services.mojang.trouble('/java/all.json', { body: { linux: {} } }, 1);
    const missing = { success: false, error: expect.stringContaining('is not available for') };
    expect(await java.downloadComponent(GAMMA)).toMatchObject(missing);
    // A twelfth of an hour is 300,000 ms, or five minutes. By then a list that lacked the
    // component must no longer be reused.
    now += HOUR / 12;
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
  });

  test('a list of runtimes with new forms of entries still serves', async () => {
    const { endpoints } = services;
    const answer = await fetch(endpoints.JAVA_RUNTIME_MANIFEST_URL!);
    const { linux } = (await answer.json()) as { linux: Record<string, unknown[]> };
    // Puts an incomplete entry before the good one, so that code which simply takes the first
    // entry fails here.
    linux[GAMMA]!.unshift({ version: '17' });
    // Two more surprises: a number where a platform is expected, and an object where a component
    // has its array of entries. Neither may spoil the entries that can be read.
    const list = { format: 2, linux: { 'java-runtime-next': { since: 2028 }, ...linux } };
    services.mojang.trouble('/java/all.json', { body: list });
    appSettings.preferThirdPartyJava = false;
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    expect(providerOf(GAMMA)).toBe('mojang');
  });

  test('without the list of runtimes, it is enough that a game names its Java version', async () => {
    services.mojang.trouble('/java/all.json', { status: 404 });
    // Supplies the major version that would otherwise be learned from the list. With 17 known, the
    // catalogue can be asked for a build.
    java.expectMajor(GAMMA, 17);
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    expect(providerOf(GAMMA)).toBe('temurin');
  });

  test('where the host of the archives is blocked, the game vendor helps out', async () => {
    // Only the archives are refused. The catalogue still offers a build, so the change to the game
    // vendor has to happen after the download has failed.
    services.foojay.trouble('/archives', REFUSED);
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    expect(providerOf(GAMMA)).toBe('mojang');
  });

  test('without a network an installation says so, and does not ask again and again', async () => {
    services.mojang.trouble('/java', { status: 503 });
    services.foojay.trouble('/', { status: 503 });
    // Both failures below must carry exactly this one reason with a count of 1, although more than
    // one service is down.
    const failure = expect.objectContaining({
      reasons: [{ reason: 'http', status: 503, count: 1 }],
    });
    expect(await java.downloadComponent(GAMMA)).toEqual({
      success: false,
      error: `Java component ${GAMMA} can't be had now: HTTP 503`,
      failure,
    });
    services.mojang.recover();
    services.foojay.requests.length = 0;
    // The list of runtimes can be read again and only the manifest of the single runtime fails,
    // which leads to a different message. The third parties are still down from above.
    services.mojang.trouble('/java/linux/', { status: 503 });
    expect(await java.downloadComponent(GAMMA)).toEqual({
      success: false,
      error: `Failed to get manifest for ${GAMMA}: HTTP 503`,
      failure,
    });
    // Counts from the point where the log was emptied, so it covers the second installation alone.
    // More requests would mean that a failing service is asked repeatedly.
    expect(services.foojay.requests).toHaveLength(3);
  });

  // Both rows lose `bin/java.exe`, so the second file decides. A lost `.dll` fits the suspicion,
  // while one lost file that is no program, such as `lib/modules`, is enough to drop it.
  test.each([
    [['bin/java.exe', 'bin/jli.dll'], true],
    [['bin/java.exe', 'lib/modules'], false],
  ])('when %j can not be had, an antivirus program is suspected: %s', async (lost, suspected) => {
    // The hash has the right length for SHA-1, so the manifest itself is well formed and the
    // failure comes from the files that can't be fetched.
    const raw = { sha1: 'a'.repeat(40), size: 1, url: `${services.mojang.url}/gone` };
    const files = lost.map((name) => [name, { type: 'file', downloads: { raw } }]);
    const body = { files: Object.fromEntries(files) };
    services.mojang.trouble(`/java/linux/${GAMMA}/manifest.json`, { body });
    appSettings.preferThirdPartyJava = false;
    expect(await java.downloadComponent(GAMMA)).toMatchObject({ antivirusSuspected: suspected });
  });

  test('the catalogue is asked once a day, and its last answer serves offline', async () => {
    await java.downloadComponent(GAMMA);
    const asked = () => services.foojay.requestsTo('/disco').length;
    const before = asked();
    // A new manager starts without anything in its own memory. If the count of requests still
    // doesn't rise, the catalogue's answer was kept outside the manager.
    java = newManager();
    expect(await java.getInstallSource(GAMMA)).toBe('disco');
    expect(asked()).toBe(before);
    // 25 hours are just past the day for which an answer counts as fresh. The catalogue is refused
    // at that moment, so only the outdated answer is left to serve.
    now += 25 * HOUR;
    services.foojay.trouble('/disco', REFUSED);
    expect(await java.getInstallSource(GAMMA)).toBe('disco');
  });

  test('where the catalogue lists nothing, it is asked again soon; a known build serves', async () => {
    const nothing = { body: { result: [] } };
    services.foojay.trouble('/disco/v3.0/packages', nothing);
    expect(await java.getInstallSource(GAMMA)).toBe('mojang');
    services.foojay.recover();
    // Five minutes are enough here, against a day for an answer that lists builds: an empty answer
    // must not be kept that long.
    now += HOUR / 12;
    expect(await java.getInstallSource(GAMMA)).toBe('disco');
    now += 25 * HOUR;
    services.foojay.trouble('/disco/v3.0/packages', nothing);
    expect(await java.getInstallSource(GAMMA)).toBe('disco');
    // The second manager proves that the empty answer didn't replace the known build where it is
    // stored.
    expect(await newManager().getInstallSource(GAMMA)).toBe('disco');
  });
});

describe('a runtime that is installed', () => {
  test.each(['mojang', 'temurin'] as const)('from %s is checked and repaired', async (source) => {
    appSettings.javaSourceOverrides = { 17: source };
    await java.downloadComponent(GAMMA);
    writeFileSync(inRuntime('notes.txt'), 'mine');
    // A file that doesn't belong to the runtime makes it invalid, yet the repair below reports no
    // corruption. Extra files alone are no reason to download anything.
    expect(await java.verifyComponent(GAMMA)).toMatchObject({ valid: false, extra: ['notes.txt'] });
    expect(await java.verifyAndRepair(GAMMA)).toMatchObject({ success: true, corrupted: false });
    // Removed by hand because the repair leaves it alone; otherwise the last check of this test
    // would still find the runtime invalid.
    rmSync(inRuntime('notes.txt'));

    rmSync(inRuntime('release'));
    writeFileSync(inRuntime('lib/tiny-java.mjs'), 'damaged');
    // Each call of the callback adds two lists. Finding exactly two afterwards shows that it was
    // called once, with the missing files apart from the changed ones.
    const seen: string[][] = [];
    const repair = await java.verifyAndRepair(GAMMA, ({ missing, mismatched }) =>
      seen.push(missing, mismatched),
    );
    expect(seen).toEqual([['release'], ['lib/tiny-java.mjs']]);
    expect(repair).toMatchObject({ corrupted: true, repaired: true, success: true });
    expect(await java.verifyComponent(GAMMA)).toMatchObject({ valid: true });
  });

  test.skipIf(process.platform === 'win32')(
    'becomes executable again when it lost that bit',
    async () => {
      await java.downloadComponent(GAMMA);
      chmodSync(inRuntime('bin/java'), 0o644);
      expect(await java.verifyAndRepair(GAMMA)).toMatchObject({ success: true, corrupted: false });
      // The mask `0o777` removes the bits for the type of file, which `mode` also contains. The
      // content never changed, so the repair mends the mode without reporting corruption.
      expect(statSync(inRuntime('bin/java')).mode & 0o777).toBe(0o755);
    },
  );

  test('need not be read again and again after its files were only touched', async () => {
    appSettings.javaSourceOverrides = { 17: 'mojang' };
    await java.downloadComponent(GAMMA);
    await java.verifyComponent(GAMMA, { useCache: true });
    const content = readFileSync(inRuntime('release'));
    const manifest = path.join(runtimeDir, GAMMA, 'linux', `${GAMMA}.sha1`);
    // Reads the manifest anew at each call, so that the lines from before and after the second
    // check can be compared.
    const line = () =>
      readFileSync(manifest, 'utf8')
        .split('\n')
        .find((entry) => entry.startsWith('release'));
    const noted = line();
    expect(noted).toMatch(/^release \/#\/\/ [0-9a-f]{40} \d+ [\d.]+$/);
    // Changes the times of the file but not its content. The check must find it valid and write a
    // new note; with the old one, each later check would have to read the file again.
    utimesSync(inRuntime('release'), 1000, 1000);
    expect(await java.verifyComponent(GAMMA, { useCache: true })).toMatchObject({ valid: true });
    expect(line()).not.toBe(noted);
    expect(readFileSync(inRuntime('release'))).toEqual(content);
  });

  test('is replaced by a newer build when nobody waits for it or uses it', async () => {
    await java.downloadComponent(GAMMA);
    const record = path.join(runtimeDir, GAMMA, 'linux', 'provider.json');
    const metadata = JSON.parse(readFileSync(record, 'utf8')) as object;
    // Makes the installed build look older than the one in the catalogue. Only the record changes,
    // so the files still pass their check.
    writeFileSync(record, JSON.stringify({ ...metadata, javaVersion: '17.0.1' }));
    // Plays one round: the check before a game must not send a request to the third parties,
    // because the player is waiting. Only `installUpdates` may look for a newer build.
    const versionAfterGame = async () => {
      services.foojay.requests.length = 0;
      await java.verifyAndRepair(GAMMA);
      expect(services.foojay.requests).toEqual([]);
      await java.installUpdates();
      return java.getInstalledProviderMetadata(GAMMA)?.javaVersion;
    };
    // The next game may start while the update is looked for, or only when it was downloaded.
    const answers = [true];
    // Each question takes one answer from the queue, and an empty queue means that the runtime is
    // free. The order of the answers thus decides at which point a game gets in the way.
    const isInUse = () => answers.shift() ?? false;
    java = new JavaRuntimeManager({ runtimeDir, platform: LINUX, isInUse });
    expect(await versionAfterGame()).toBe('17.0.1');
    // Free when the update is looked for, but in use once it has been downloaded. The old build
    // must stay, which it would not if the manager asked only once.
    answers.push(false, true);
    expect(await versionAfterGame()).toBe('17.0.1');
    // The queue is empty now, so both questions get `false` and the update goes through.
    expect(await versionAfterGame()).toBe('17.0.10+7');
    expect(await java.verifyComponent(GAMMA)).toMatchObject({ valid: true });
  });

  test('is put back when a killed launcher was just replacing it', async () => {
    await java.downloadComponent(GAMMA);
    // This is the state between the two steps of a replacement: the old files have been moved
    // aside and the new ones aren't in place yet.
    renameSync(inRuntime(), `${inRuntime()}.old`);
    // The restart matters. `RuntimeFolders` looks for an `.old` folder only once for each name, so
    // one that has already seen this runtime wouldn't put it back.
    java = newManager();
    expect(java.isInstalled(GAMMA)).toBe(true);
    expect(await java.verifyComponent(GAMMA)).toMatchObject({ valid: true });
  });

  test('stays when a new one can not be downloaded', async () => {
    await java.downloadComponent(GAMMA);
    // The catalogue still answers and the runtime stays with its provider, so the attempt gets as
    // far as the download and fails there, with the old files still in place.
    services.foojay.trouble('/archives', REFUSED);
    const result = await java.downloadComponent(GAMMA);
    expect(result).toMatchObject({
      success: false,
      error: expect.stringMatching(/^Failed to download/),
    });
    expect(java.isInstalled(GAMMA)).toBe(true);
    expect(existsSync(path.join(runtimeDir, '.staging', GAMMA))).toBe(false);
  });
});

describe('the Java 8 of games that later builds have broken', () => {
  const ORDINARY = 'jre-legacy';
  const OLDER = 'jre-legacy-older';

  test('lies beside the ordinary one, hidden, and gets no newer build than those games bear', async () => {
    await java.downloadComponent(ORDINARY);
    expect(await java.downloadComponent(OLDER)).toEqual({ success: true });
    // The ordinary runtime gets the newest build. For the older one the range on Linux is
    // `8.0.302..<8.0.321`, which admits 8.0.312 but not 8.0.392.
    expect(java.getInstalledVersion(ORDINARY)).toBe('8.0.392+8');
    expect(java.getInstalledVersion(OLDER)).toBe('8.0.312+7');
    expect(java.getInstalledComponents()).toEqual([ORDINARY]);

    const record = path.join(runtimeDir, OLDER, 'linux', 'provider.json');
    // Sets the record back to the lowest build in the range, so that an update is due. It must
    // stop at 8.0.312 again and not go on to 8.0.392.
    writeFileSync(record, readFileSync(record, 'utf8').replaceAll('8.0.312+7', '8.0.302+8'));
    await java.verifyAndRepair(OLDER);
    await java.installUpdates();
    expect(java.getInstalledProviderMetadata(OLDER)?.javaVersion).toBe('8.0.312+7');
    // A repair is another way by which a newer build could slip in, so the version is compared
    // once more afterwards.
    writeFileSync(java.getExecutablePath(OLDER)!, 'damaged');
    expect(await java.verifyAndRepair(OLDER)).toMatchObject({ repaired: true });
    expect(java.getInstalledVersion(OLDER)).toBe('8.0.312+7');

    expect(await java.deleteComponent(ORDINARY)).toEqual({ success: true });
    // Players don't see the older runtime and couldn't delete it themselves, so it has to go
    // together with the ordinary one.
    expect(java.isInstalled(OLDER)).toBe(false);
  });

  test.each([
    ['mojang', '8u51'],
    ['zulu', '8.0.312+7'],
  ] as const)('comes from the source that was chosen for Java 8: %s', async (source, version) => {
    // The choice is stored under the major version, 8, so it holds for the ordinary and the older
    // runtime alike.
    appSettings.javaSourceOverrides = { 8: source };
    expect(await java.downloadComponent(OLDER)).toEqual({ success: true });
    expect([providerOf(OLDER), java.getInstalledVersion(OLDER)]).toEqual([source, version]);
  });

  test('is older still on Macs for Intel’s processors', async () => {
    java = newManager({ os: 'osx', arch: 'x64', version: '23.1' });
    expect(await java.downloadComponent(OLDER)).toEqual({ success: true });
    // On Macs with Intel's processors the range is `8.0.222..<8.0.251`. The build 8.0.312 that
    // Linux gets would already be too new.
    expect(java.getInstalledVersion(OLDER)).toBe('8.0.242+20');
  });

  test('comes from the game vendor where the catalogue has none', async () => {
    services.foojay.trouble('/disco', REFUSED);
    expect(await java.downloadComponent(OLDER)).toEqual({ success: true });
    expect(java.getInstalledVersion(OLDER)).toBe('8u51');
    expect(await java.verifyComponent(OLDER)).toMatchObject({ valid: true });
  });
});

test.each([
  ['by itself', () => java.downloadComponent(GAMMA)],
  [
    'with the files of a game',
    async () =>
      java.installWith(GAMMA, await java.fetchManifest(GAMMA), async (files) => {
        // Here the files of the runtime go through a job that the caller owns, as they would
        // together with a game's files. `installWith` has to do the rest, before and after this
        // callback.
        const job = new DownloadJob();
        job.addFiles(files);
        await job.downloadAll();
      }),
  ],
])('installed %s, a runtime is not taken for the lost one of a third party', async (_, install) => {
  await java.downloadComponent(GAMMA);
  // Deletes the runtime's own files only. `provider.json` lies one level higher and survives,
  // still naming the third party.
  rmSync(inRuntime(), { recursive: true });
  appSettings.javaSourceOverrides = { 17: 'mojang' };
  const announced = vi.fn();
  // Has to listen before the installation starts, or the message would be missed.
  page.java.onInstallComplete(announced);
  await install();
  expect(announced).toHaveBeenCalledExactlyOnceWith({ component: GAMMA });
  // The old record must be gone. If it stayed, the vendor's files would be taken for those of the
  // third party.
  expect(java.getInstalledProviderMetadata(GAMMA)).toBeNull();
  expect(java.getInstalledVersion(GAMMA)).toBe('17.0.8');
  expect(await java.verifyComponent(GAMMA)).toMatchObject({ valid: true });
});

test('two requests at once run one installation; a delete and the next one wait', async () => {
  const first = java.downloadComponent(GAMMA);
  // `toBe` compares identity: the second caller gets the very same promise, not another one with
  // an equal result.
  expect(java.downloadComponent(GAMMA)).toBe(first);
  const deletion = java.deleteComponent(GAMMA);
  expect(await first).toEqual({ success: true });
  // Asked for while the deletion hasn't been awaited yet. It must neither join the finished
  // installation nor overtake the deletion, which the checks below show in turn.
  const next = java.downloadComponent(GAMMA);
  expect(await deletion).toEqual({ success: true });
  expect(java.isInstalled(GAMMA)).toBe(false);
  expect(await next).toEqual({ success: true });
  expect(java.isInstalled(GAMMA)).toBe(true);
});

test.each(['mojang', 'temurin'] as const)(
  'a newer Mac has runtimes for Intel from %s beside its own',
  async (source) => {
    appSettings.javaSourceOverrides = { 17: source };
    java = newManager({ os: 'osx', arch: 'arm64', version: '23.1' });
    const intel = intelRuntime(GAMMA);
    expect(await java.downloadComponent(GAMMA)).toEqual({ success: true });
    expect(java.getInstalledComponents()).toEqual([GAMMA]);
    expect(await java.downloadComponent(intel)).toEqual({ success: true });
    expect(java.getInstalledComponents()).toEqual([GAMMA, intel]);
    // Both builds share the folder of the component and differ in the platform's folder below it:
    // `mac-os-arm64` for the Mac's own and `mac-os` for Intel.
    expect(java.getExecutablePath(GAMMA)).toContain(path.join(GAMMA, 'mac-os-arm64', GAMMA));
    const executable = java.getExecutablePath(intel)!;
    expect(executable).toContain(path.join(GAMMA, 'mac-os', GAMMA));
    const asked = services.foojay.requestsTo('/disco/v3.0/packages').at(-1);
    // The last request was for the Intel build, so it must ask for `x64` although the machine is
    // `arm64`. With the vendor as the source there may be no such request.
    if (source === 'temurin') expect(asked?.query.get('architecture')).toBe('x64');

    // Damages only the Intel build. The check of the Mac's own runtime must not notice, because
    // the two have separate manifests.
    rmSync(executable);
    expect(await java.verifyAndRepair(GAMMA)).toMatchObject({ corrupted: false, success: true });
    expect(await java.downloadComponent(intel)).toEqual({ success: true });
    writeFileSync(executable, 'damaged');
    expect(await java.verifyAndRepair(intel)).toMatchObject({ repaired: true, success: true });

    // On ARM a deletion covers just the platform's folder. Removing the whole folder of the
    // component would take the Intel build along.
    expect(await java.deleteComponent(GAMMA)).toEqual({ success: true });
    expect(java.getInstalledComponents()).toEqual([intel]);
    expect(await java.deleteComponent(intel)).toEqual({ success: true });
    expect(java.getInstalledComponents()).toEqual([]);
    // This manager runs on `LINUX` instead of a Mac, and there a request to delete an Intel
    // runtime has to fail.
    expect(await newManager().deleteComponent(intel)).toMatchObject({ success: false });
  },
);

test('a page can delete runtimes while no game runs, but never another folder', async () => {
  const api = openPage(new RecordingPlatform());
  registerJavaRequests(java);
  // The games read this array each time they are asked, so `pop` further down ends the game
  // without any new set-up.
  const playing = ['one'];
  provideInstances(() => ({ getInstances: () => [{ id: 'one' }] }) as Instances);
  provideGames(() => gamesThatRun(() => playing));
  await java.downloadComponent(GAMMA);
  expect(await api.java.delete(GAMMA)).toMatchObject({ errorCode: 'instance_running' });
  expect(java.isInstalled(GAMMA)).toBe(true);
  playing.pop();
  expect(await api.java.delete(GAMMA)).toEqual({ success: true });
  expect(java.isInstalled(GAMMA)).toBe(false);

  const neighbour = path.join(runtimeDir, 'neighbour', 'file');
  mkdirSync(path.dirname(neighbour));
  writeFileSync(neighbour, '');
  // Joined to the runtime folder, the first, second and fourth names lead to that folder itself,
  // `..` to `data` and `../..` to `home`. Each must be refused before anything is deleted.
  for (const name of ['', '.', '..', 'a/..', '../..']) {
    expect(await api.java.delete(name)).toMatchObject({ success: false });
  }
  // A stranger's version can name its Java like this. Installing it must not replace the folder.
  java.expectMajor('../neighbour', 17);
  // Seen from the `.staging` folder, `../neighbour` is exactly the folder made above, so clearing
  // or filling a staging folder of that name would destroy the file.
  await api.java.install('../neighbour');
  expect(existsSync(neighbour)).toBe(true);
  // 17.5 is no whole number and is ignored without an error, which is why only the entry for 17
  // appears below.
  await api.java.setSourcePreference(17.5, 'zulu');
  await api.java.setSourcePreference(17, 'zulu');
  expect(await api.java.getSourcePreferences()).toEqual({ 17: 'zulu' });
  // Choosing `auto` removes the entry instead of storing the word, so the preferences are empty
  // again.
  await api.java.setSourcePreference(17, 'auto');
  expect(await api.java.getSourcePreferences()).toEqual({});
});
