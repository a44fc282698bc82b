import {
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import {
  afterAll,
  beforeAll,
  beforeEach,
  describe,
  expect,
  it,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { Installations } from '../../../tests/installations.ts';
import { fileRecord, zip } from '../../../tests/services/archives.ts';
import { until } from '../../../tests/until.ts';
import { readAllZipEntries } from '../../base/files/zip-read.ts';
import {
  ASSETS_DIR,
  DATA_DIR,
  INSTANCES_DIR,
  LIBRARIES_DIR,
  VERSIONS_DIR,
} from '../../core/paths.ts';
import { appSettings } from '../../core/settings.ts';
import { setMainWindow } from '../../core/windows/main-window.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { listLocalVersions } from '../../gamefiles/versions/version-folders.ts';
import { getGameRunner } from '../launch/game-runner.ts';
import { isInstallComplete } from '../records/install-complete.ts';
import { createInstanceManager } from '../records/instance-manager.ts';

/**
 * `instances` and `installer` are read anew after each reset. `progress` and `ends` are taken
 * once, so a test that wants to forget earlier reports empties the array by its length; assigning
 * a new one would cut it off from the reports.
 */
let installations: Installations;
let services: Installations['services'];
let api: Installations['api'];
let progress: Installations['progress'];
let ends: Installations['ends'];
let instances: Installations['instances'];
let installer: Installations['installer'];

beforeAll(async () => {
  installations = await Installations.start();
  ({ services, api, progress, ends } = installations);
});
afterAll(() => services.stop());

beforeEach(async () => {
  await installations.reset();
  ({ instances, installer } = installations);
});

/**
 * Also starts the installation of the new instance. The version must be in the manifest of the
 * test services, as the result of the search isn't checked.
 */
async function create(name: string, gameVersion = '1.20.4'): Promise<string> {
  const { versions } = await getVersionCache().getVanillaManifest();
  return installations.create(
    name,
    versions.find(({ id }) => id === gameVersion)!,
  );
}

const ended = (id: string) => installations.ended(id);
const isComplete = (id: string) => installations.isComplete(id);
const versionOf = async (id: string) => (await instances.resolveInstanceVersion(id))!;
const clientJar = path.join(VERSIONS_DIR, '1.20.4', '1.20.4.jar');

describe('an installation', () => {
  it('brings all files of a version, and tells how far it is', async () => {
    const id = await create('Test');
    expect(isComplete(id)).toBe(false);
    await ended(id);
    expect(ends).toEqual([id]);
    expect(isComplete(id)).toBe(true);
    expect(existsSync(clientJar)).toBe(true);
    // Counts the entries directly below `objects`. The assets themselves lie in subfolders, which
    // is why a later test searches for them recursively.
    expect(readdirSync(path.join(ASSETS_DIR, 'objects'))).toHaveLength(3);
    expect(readdirSync(path.join(ASSETS_DIR, 'log_configs'))).toHaveLength(1);
    expect(existsSync(path.join(INSTANCES_DIR, id, 'natives'))).toBe(true);
    expect(installations.checkedAnew).toEqual(['1.20.4']);

    // Even a job with nobody before it is reported as queued at place 1 first, because `enqueue`
    // sends the places before it starts the loop.
    expect(progress.slice(0, 2)).toMatchObject([
      { phase: 'queued', queuePosition: 1, instanceName: 'Test' },
      { phase: 'preparing' },
    ]);
    // Compares the list with a sorted copy: equal neighbours are fine, but a single step back
    // fails the test.
    const overall = progress.map(({ overallPercentage }) => overallPercentage);
    expect(overall).toEqual(overall.toSorted((a, b) => a - b));
    expect(overall.at(-1)).toBe(100);
    expect(installations.window.progress).toBe(-1);
  });

  it.each([
    ['with the files of the game', false],
    ['from its own maker', true],
  ])('brings the Java runtime %s', async (_, preferThirdPartyJava) => {
    appSettings.preferThirdPartyJava = preferThirdPartyJava;
    const java = getJavaRuntimeManager();
    expect(java.isInstalled('java-runtime-gamma')).toBe(false);
    await ended(await create('Test'));
    expect(java.isInstalled('java-runtime-gamma')).toBe(true);
    // Metadata about the provider is expected just for a runtime from its own maker, so this tells
    // where the runtime came from.
    expect(java.getInstalledProviderMetadata('java-runtime-gamma') !== null).toBe(
      preferThirdPartyJava,
    );
    expect(await java.verifyComponent('java-runtime-gamma')).toMatchObject({ valid: true });
  });

  // Both sources of Java answer with 404. The empty list of object requests shows that the runtime
  // is looked for before the game's files are fetched.
  it('says before all else that there is no Java to be had', async () => {
    services.mojang.trouble('/java', { status: 404 });
    services.foojay.trouble('/', { status: 404 });
    const id = await create('Test', 'b1.7.3');
    await ended(id);
    expect(ends).toMatchObject([{ error: expect.stringContaining('jre-legacy') }]);
    expect(services.mojang.requestsTo('/v1/objects')).toEqual([]);
  });

  it('unpacks the natives of an old version', async () => {
    const id = await create('Old', '1.12.2');
    await ended(id);
    // Sorted, because the order in which a folder is read isn't guaranteed.
    expect(readdirSync(path.join(INSTANCES_DIR, id, 'natives')).sort()).toEqual([
      'libtiny.so',
      'tiny.dll',
    ]);
  });

  it('makes the jar of a client with jar mods from the game’s jar and the mods', async () => {
    const { versions } = await getVersionCache().getVanillaManifest();
    const game = versions.find(({ id }) => id === '1.12.2')!;
    // The description is stored without its `downloads`, and the client's entry becomes the base
    // of the jar mods. The version then has no client jar to fetch as it is, so the jar must be
    // built.
    const { downloads, ...description } = await getVersionCache().getVersionJson(game);
    const mod = await zip({ 'mod.class': 'changed' });
    services.maven.get('/mods/mod.zip', mod);
    const file = { file: 'mod.zip', ...fileRecord(`${services.maven.url}/mods/mod.zip`, mod) };
    const jarMods = { base: downloads!.client!, files: [file] };
    const folder = path.join(VERSIONS_DIR, 'mine');
    mkdirSync(folder);
    writeFileSync(
      path.join(folder, 'mine.json'),
      JSON.stringify({ ...description, id: 'mine', jarMods }),
    );

    const [versionEntry] = await listLocalVersions();
    const { id, gameType } = await instances.createInstance({
      name: 'Mine',
      versionEntry: versionEntry!,
    });
    expect(gameType).toBe('custom');
    await ended(id);
    expect(ends).toEqual([id]);
    expect(readdirSync(folder).sort()).toEqual(['jarmods', 'mine.jar', 'mine.json']);
    const jar = await readAllZipEntries(path.join(folder, 'mine.jar'));
    // `mod.class` is the sole entry of the mod, so `version.json` can have come only from the
    // game's jar. Finding both proves that the two were merged.
    expect([...jar.keys()]).toEqual(expect.arrayContaining(['version.json', 'mod.class']));
  });

  it('fetches again only what is missing or wrong', async () => {
    const id = await create('Test');
    await ended(id);
    // Installs once more and returns the names of the files that were requested from the game's
    // service. The log of requests is emptied first, so earlier installations don't count.
    const again = async (force = false): Promise<string[]> => {
      services.mojang.requests.length = 0;
      expect(await installer.installVanilla({ instanceId: id, force })).toMatchObject({
        success: true,
        minecraftVersion: '1.20.4',
      });
      return services.mojang.requests.map((request) => path.basename(request.path));
    };
    expect(await again()).toEqual([]);
    // Even a repair requests nothing here: files that prove to be right are kept.
    expect(await again(true)).toEqual([]);

    // Damage that changes neither the size nor the date is found by a repair only.
    utimesSync(clientJar, 1000, 1000);
    expect(await again(true)).toEqual([]);
    // Zeros of the same length replace the jar, and the date goes back to the 1000 seconds that
    // the last repair saw. Size and date thus give nothing away, so the plain installation
    // requests nothing and the repair fetches the jar.
    writeFileSync(clientJar, Buffer.alloc(statSync(clientJar).size));
    utimesSync(clientJar, 1000, 1000);
    expect(await again()).toEqual([]);
    expect(await again(true)).toEqual(['client.jar']);

    // The size differs now, which an installation without `force` notices too.
    writeFileSync(clientJar, 'cut short');
    expect(await again()).toEqual(['client.jar']);
    const objects = path.join(ASSETS_DIR, 'objects');
    // Asset files are named by their SHA-1 hash, which has 40 hex digits. The filter skips the
    // subfolders that the recursive listing also returns.
    const [asset = ''] = readdirSync(objects, { recursive: true, encoding: 'utf8' }).filter(
      (name) => /[0-9a-f]{40}$/.test(name),
    );
    rmSync(path.join(objects, asset));
    expect(await again()).toEqual([path.basename(asset)]);
    rmSync(path.join(ASSETS_DIR, 'log_configs'), { recursive: true });
    expect(await again()).toEqual(['client-1.12.xml']);
    rmSync(path.join(LIBRARIES_DIR, 'com'), { recursive: true });
    expect(await again()).toEqual(['logging-1.1.1.jar']);
  });

  // A single missing file fails the installation, but the report still groups failures by reason,
  // here one 404 with a count of 1.
  it('lists the files that could not be had', async () => {
    services.mojang.trouble('/v1/objects/1.20.4/client.jar', { status: 404 });
    const id = await create('Test');
    await ended(id);
    const reasons = [{ reason: 'http', status: 404, count: 1 }];
    expect(ends).toMatchObject([
      {
        instanceId: id,
        error: 'Failed to download 1 game file(s)',
        failure: { scope: 'game', failed: 1, reasons },
      },
    ]);
    // Failed downloads are described in `failure`; `installFailure` is for other causes, such as
    // files that were taken away.
    expect(ends[0]).not.toHaveProperty('installFailure');
    expect(isComplete(id)).toBe(false);
  });

  describe('after which files are missing', () => {
    const library = path.join(LIBRARIES_DIR, 'com/mojang/logging/1.1.1/logging-1.1.1.jar');
    const blame = { installFailure: { reason: 'files_taken', retryable: true } };
    // Moves the installer's clock, which triggers the looks that a finished job has planned for 3
    // and 10 seconds later. No real time passes.
    const lookAgain = (ms: number) => installations.installerClock.advance(ms);

    it.each([
      ['client', clientJar],
      ['library', library],
    ])('fails, and blames the antivirus (%s)', async (_, file) => {
      // Resolves once the file is really gone. Without it, the test couldn't tell a missing report
      // from a missing check.
      const { promise, resolve } = Promise.withResolvers<void>();
      onTestFinished(
        api.installation.onProgress(({ currentFile }) => {
          // This report comes after the downloads and before the job checks its files, so a file
          // removed now looks like one that a virus scanner took.
          if (currentFile !== 'Natives extracted') return;
          rmSync(file);
          resolve();
        }),
      );
      const id = await create('Test');
      await promise;
      await ended(id);
      expect(ends).toMatchObject([{ instanceId: id, ...blame }]);
    });

    it('suspects nobody of having taken what was not installed', async () => {
      const id = await create('Test');
      await ended(id);
      // The installer is given a version without libraries, so the removed library isn't among the
      // files it claims to have installed. The game still lacks it, as the last line shows, but
      // that must not fail the job.
      const version = { ...(await versionOf(id)), libraries: [] };
      rmSync(library);
      vi.spyOn(instances, 'findVersionToInstall').mockResolvedValue(version);
      expect(await installer.installVanilla({ instanceId: id })).toMatchObject({ success: true });
      expect(await getGameRunner().isInstalled(id)).toMatchObject({ lacksFiles: true });
    });

    it.each([3000, 10_000])('blames the antivirus once, after %i ms', async (ms) => {
      const id = await create('Test');
      await ended(id);
      // Stops 1 ms before the look: for 3000 the clock stands at 2999 when the library is removed,
      // and the next step of 1 ms starts the look.
      lookAgain(ms - 1);
      rmSync(library);
      lookAgain(1);
      await until(() => expect(ends).toMatchObject([id, { instanceId: id, ...blame }]));
      // For 3000 the clock reaches 13,000 and so passes the look at 10 seconds too. It must stay
      // silent, because the instance no longer counts as installed.
      lookAgain(10_000);
      await ended(await create('Next'));
      // The success of the first instance, one blame, and the success of the next. Waiting for
      // another installation gives a late second blame time to show up.
      expect(ends).toHaveLength(3);
    });

    // Each case meets a different early return of the later look: after the cache is cleared or
    // the instance deleted, the instance doesn't count as installed, and with another job in the
    // queue the look isn't taken at all.
    it.each([
      ['the launcher has removed them', () => getGameRunner().invalidateVerificationCache()],
      ['the instance was deleted', (id: string) => instances.deleteInstance(id)],
      ['another installation goes on', () => create('Next')],
    ])('suspects nobody if %s', async (_, act) => {
      const id = await create('Test');
      await ended(id);
      rmSync(library);
      await act(id);
      lookAgain(10_000);
      await ended(await create('Last'));
      // Successes are plain ids, so whatever remains is a failure that somebody was blamed for.
      expect(ends.filter((end) => typeof end !== 'string')).toEqual([]);
    });
  });

  it('tells the next page of the main window why it failed while there was none', async () => {
    const { window } = installations;
    const take = () => api.installation.takeUnseenFailures();
    setMainWindow(window);
    window.show();
    // Takes what may be left from before, so that the later calls return failures of this test
    // alone.
    await take();
    services.mojang.trouble('/v1/objects', { status: 404 });
    await ended(await create('Seen'));
    window.hide();
    await ended(await create('Unseen'));
    // Asking while the window is hidden returns nothing and also uses nothing up: the failure is
    // still there once the window is shown. It is then handed out a single time, and the one that
    // happened in view isn't included.
    expect(await take()).toEqual([]);
    window.show();
    expect(await take()).toEqual([ends[1]]);
    expect(await take()).toEqual([]);
    window.hide();
  });

  it('fails before any download if the Java that the player chose is missing', async () => {
    const id = await create('Test');
    await ended(id);
    // The spaces around the path are deliberate: the error must name the path without them.
    instances.updateInstance(id, { javaPath: ' /no/such/java ' });
    // Gives the installation something to download. If the jar is still absent afterwards, the job
    // failed before it got that far.
    rmSync(clientJar);
    const result = await installer.installVanilla({ instanceId: id });
    expect(result).toMatchObject({
      error:
        'Custom Java executable not found at "/no/such/java". Please verify the path in instance settings.',
    });
    expect(existsSync(clientJar)).toBe(false);
  });

  it('brings a Java runtime if the one that the player chose is too old', async () => {
    const home = path.join(DATA_DIR, 'java-8');
    mkdirSync(path.join(home, 'bin'), { recursive: true });
    // The executable below is an empty file, so the version can't be learnt by running it; it has
    // to come from this `release` file.
    writeFileSync(path.join(home, 'release'), 'JAVA_VERSION="1.8.0_392"');
    const javaPath = path.join(home, 'bin', 'java');
    writeFileSync(javaPath, '');
    const id = await create('Test');
    instances.updateInstance(id, { javaPath });
    await ended(id);
    expect(ends).toEqual([id]);
    expect(getJavaRuntimeManager().isInstalled('java-runtime-gamma')).toBe(true);
  });

  // A repair that fails during the downloads hasn't changed the instance yet, so the instance
  // stays complete. A change of version is different: the old completeness says nothing about the
  // new version, and the failed download leaves the instance incomplete.
  it('leaves an instance playable when its repair fails', async () => {
    const id = await create('Test');
    await ended(id);
    rmSync(clientJar);
    services.mojang.trouble('/v1/objects', { status: 404 });
    const repair = { instanceId: id, force: true };
    expect(await installer.installVanilla(repair)).toMatchObject({ surfaced: true });
    expect(isComplete(id)).toBe(true);

    const { versions } = await getVersionCache().getVanillaManifest();
    const versionEntry = versions.find((entry) => entry.id === '1.20.1')!;
    await instances.changeInstanceVersion(id, { versionEntry });
    await ended(id);
    expect(isComplete(id)).toBe(false);
  });
});

test('a built-in instance counts as complete only for the version whose installation succeeded', async () => {
  const instanceId = 'latest-release';
  // Without a version, asks whether any installed version is stored for the instance.
  const isCompleteFor = (versionId?: string) =>
    isInstallComplete(instances.getInstance(instanceId)!, versionId);
  const newest = await versionOf(instanceId);
  const older = await versionOf(await create('Older', '1.20.1'));
  const install = (version: ResolvedVersion) => {
    // Chooses which version the built-in instance installs, as it would otherwise resolve its own.
    vi.spyOn(instances, 'findVersionToInstall').mockResolvedValue(version);
    return installer.installVanilla({ instanceId });
  };
  // Makes the first installation fail, so nothing may be stored as installed yet.
  services.mojang.trouble('/resources', { status: 404 });
  expect(await install(older)).toMatchObject({ success: false });
  expect(isCompleteFor()).toBe(false);

  services.mojang.recover();
  expect(await install(older)).toMatchObject({ success: true });
  services.mojang.trouble('/v1/objects', { status: 404 });
  expect(await install(newest)).toMatchObject({ success: false });
  // The failed update keeps the older version on record: the instance is complete in general and
  // for the older version, but not for the newest.
  expect([undefined, older.id, newest.id].map(isCompleteFor)).toEqual([true, true, false]);

  // As earlier launchers stored it: they installed nothing where the files were there already.
  for (const stored of [
    { installComplete: true },
    { installComplete: undefined, sessionCount: 1 },
  ]) {
    instances.updateInstance(instanceId, { ...stored, installedVersion: undefined });
    const next = createInstanceManager();
    await next.initialize();
    // A new manager has to work out the missing `installedVersion` while it initializes. The older
    // version is the one whose installation succeeded above, so that is the expected answer.
    expect(next.getInstance(instanceId)).toMatchObject({ installedVersion: older.id });
  }
});

describe('the queue', () => {
  it('runs one job after the other and says who waits', async () => {
    // Slows the downloads down so that the first job still runs while the other two are added.
    services.mojang.trouble('/v1/objects', { delayMs: 20 });
    const ids = [await create('A'), await create('B', '1.20.1'), await create('C', '1.12.2')];
    // The waiting jobs come first in their order, then the running one, hence b, c, a.
    expect(
      (await api.installation.getAll()).map(({ id, phase }) => [id, phase === 'queued']),
    ).toEqual([
      ['b', true],
      ['c', true],
      ['a', false],
    ]);
    await Promise.all(ids.map(ended));
    expect(ends).toEqual(ids);
    const positions = progress
      .filter(({ queuePosition }) => queuePosition !== undefined)
      .map(({ instanceId, queuePosition }) => instanceId + queuePosition);
    // Adding A sends a1, and it starts at once. Adding B sends b1, and adding C sends the whole
    // line again: b1, c2. When B starts, C moves up and sends c1; when C starts, nobody is left to
    // tell.
    expect(positions).toEqual(['a1', 'b1', 'b1', 'c2', 'c1']);
  });

  it('gives everybody who asks for an instance the same result', async () => {
    const id = await create('A');
    const target = { instanceId: id };
    const results = await Promise.all([
      installer.installVanilla(target),
      installer.installVanilla(target),
    ]);
    // `toBe` asks for the very same object: both calls joined the job that `create` had started,
    // so there is also just one end.
    expect(results[0]).toBe(results[1]);
    expect(ends).toEqual([id]);
  });

  it('cancels a waiting job, and leaves the progress in the taskbar as it is', async () => {
    services.mojang.trouble('/v1/objects', { delayMs: 50 });
    const [a, b, c] = [await create('A'), await create('B', '1.20.1'), await create('C', '1.12.2')];
    // Joins the job that already waits for B, to see what its callers get when it is cancelled.
    const bResult = installer.installVanilla({ instanceId: b });
    progress.length = 0;
    installations.window.progress = 0.5;
    expect(await api.installation.cancel(b)).toBe(true);
    expect(installations.window.progress).toBe(0.5);
    // Exactly two reports: B leaves with place 0, and C moves up from 2 to 1. A waiting job that
    // is cancelled doesn't show up in `ends`, as the check further down confirms.
    expect(progress).toMatchObject([
      { instanceId: b, phase: 'cancelled', queuePosition: 0 },
      { instanceId: c, queuePosition: 1 },
    ]);
    expect(await bResult).toEqual({
      success: false,
      instanceId: b,
      error: 'Installation cancelled',
      surfaced: true,
    });
    await Promise.all([a, c].map(ended));
    expect(ends).toEqual([a, c]);
    expect(installer.cancel(b)).toBe(false);
  });

  it('ends a running job as cancelled, whatever breaks, and reports nothing after that', async () => {
    services.mojang.trouble('/v1/objects', 'hang');
    const id = await create('A');
    // Waits until a download is under way, so that the cancelling meets a running request that
    // would not end by itself.
    await until(() => expect(services.mojang.requestsTo('/v1/objects')).not.toEqual([]));
    progress.length = 0;
    await installer.cancelAndWait(id);
    expect(ends).toMatchObject([
      { error: 'Installation cancelled', installFailure: { reason: 'cancelled' } },
    ]);
    // Once the signal is aborted, progress from the steps is dropped, so the end is the last thing
    // that the windows hear.
    expect(progress).toEqual([]);
    expect(installations.window.progress).toBe(-1);
    expect(isComplete(id)).toBe(false);
  });

  it('does not keep a cancelled job waiting for Java', async () => {
    services.foojay.trouble('/archives', { delayMs: 3000 });
    const id = await create('A');
    await until(() => expect(services.foojay.requestsTo('/archives')).not.toEqual([]));
    const start = performance.now();
    await installer.cancelAndWait(id);
    // The answer takes 3000 ms, so ending in less than 2000 shows that the job didn't sit it out.
    expect(performance.now() - start).toBeLessThan(2000);
    expect(ends).toMatchObject([{ error: 'Installation cancelled' }]);
  });

  // The slow downloads keep the job running when the deletion arrives. Afterwards neither the
  // folder nor a job may be left, or the installation could write the folder anew.
  it('lets an instance be deleted while it is installed', async () => {
    services.mojang.trouble('/v1/objects', { delayMs: 50 });
    const id = await create('A');
    expect(await api.instances.delete(id)).toEqual({ success: true });
    expect(existsSync(path.join(INSTANCES_DIR, id))).toBe(false);
    expect(installer.getAllJobs()).toEqual([]);
  });

  // None of these ids has a record, so they are refused before they reach the queue. That is why
  // the error isn't the queue's own "Invalid instance id", and why no event is sent.
  it.each(['', '..', 'a/b', 'nobody'])('refuses the unknown instance "%s"', async (instanceId) => {
    const result = await installer.installVanilla({ instanceId });
    expect(result).toEqual({ success: false, instanceId, error: 'Instance not found' });
    expect([...progress, ...ends]).toEqual([]);
  });
});
