import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { VersionEntry } from '../../../bridge/records/versions.ts';
import { Installations } from '../../../tests/installations.ts';
import { optifineInstaller } from '../../../tests/services/optifine.ts';
import { until } from '../../../tests/until.ts';
import { systemClock } from '../../base/clock.ts';
import { hashFile } from '../../base/files/hash.ts';
import { listFilesRecursive } from '../../base/files/walk.ts';
import { writeZip } from '../../base/files/zip-write.ts';
import {
  INSTALLERS_DIR,
  INSTANCES_DIR,
  LIBRARIES_DIR,
  RUNTIME_DIR,
  VERSIONS_DIR,
} from '../../core/paths.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { listLocalVersions } from '../../gamefiles/versions/version-folders.ts';
import { FilesReadyCheck } from '../launch/files-ready.ts';
import { resolveAndVerifyVersion } from '../launch/launch-version.ts';
import { installOrRepairInstance } from '../launch/repair-instance.ts';
import { areProcessorsDone } from './processors.ts';

let installations: Installations;
let services: Installations['services'];
let api: Installations['api'];
let ends: Installations['ends'];

beforeAll(async () => {
  installations = await Installations.start();
  ({ services, api, ends } = installations);
});
afterAll(() => services.stop());
beforeEach(() => installations.reset());

const inLibraries = (...names: string[]) => path.join(LIBRARIES_DIR, ...names);
const inVersions = (id: string, name: string) => path.join(VERSIONS_DIR, id, name);
const versionOf = async (id: string) => (await installations.instances.resolveInstanceVersion(id))!;

/**
 * Starts an installation without waiting for its end. Without a loader version, the first listed
 * build for the game version is taken.
 */
async function create(gameType: 'forge' | 'neoforge', gameVersion: string, loader?: string) {
  const { versions } = await getVersionCache().getModdedManifest(gameType);
  const entry = versions.find(
    (each) => each.minecraft === gameVersion && (!loader || each.loader === loader),
  );
  return installations.create('Test', entry!);
}

/**
 * Installs and insists on success, since a failure would put an error in `ends` in place of the
 * id.
 */
async function install(...wanted: Parameters<typeof create>): Promise<string> {
  const id = await create(...wanted);
  await installations.ended(id);
  expect(ends).toEqual([id]);
  // Emptied in place, because the variable refers to the same array that the shared installations
  // fill.
  ends.length = 0;
  return id;
}

/** What the processors of the instance's installer do besides their work. */
function planProcessors(id: string, plan: object): void {
  // One `key=value` per line, so `{ sleep: 500, exit: 3 }` becomes `sleep=500` and `exit=3`. An
  // empty plan overwrites an earlier one and so cancels it.
  const lines = Object.entries(plan).map(([key, value]) => `${key}=${value}`);
  writeFileSync(path.join(INSTANCES_DIR, id, 'processor.properties'), lines.join('\n'));
}

/** The hashes of all libraries, by path. */
async function librariesNow(): Promise<Record<string, string>> {
  const files = await listFilesRecursive(LIBRARIES_DIR);
  const hashes = files.map(async (file) => {
    const { sha1 } = await hashFile(inLibraries(file), ['sha1']);
    return [file, sha1] as const;
  });
  // Snapshots are compared in two ways: `toEqual` also notices files that were added, while
  // `toMatchObject` allows new files and requires the earlier ones to be unchanged.
  return Object.fromEntries(await Promise.all(hashes));
}

describe('Forge and NeoForge', () => {
  /** Processors make it. */
  const forgeClient = inLibraries(
    'net/minecraftforge/forge/1.20.1-47.2.0/forge-1.20.1-47.2.0-client.jar',
  );

  it.each([
    ['forge', '1.20.1', '1.20.1-forge-47.2.0', 'net/minecraftforge/forge/1.20.1-47.2.0'],
    ['neoforge', '1.20.4', '1.20.4-neoforge-20.4.237', 'net/neoforged/neoforge/20.4.237'],
  ] as const)('%s for %s is completed by its processors', async (loader, game, version, folder) => {
    const id = await install(loader, game);
    const resolved = await versionOf(id);
    expect(resolved).toMatchObject({ id: version, jar: version, gameType: loader });
    expect(existsSync(inVersions(version, `${version}.jar`))).toBe(true);

    // The file name is built from the last two folders: `forge/1.20.1-47.2.0` gives
    // `forge-1.20.1-47.2.0-client.jar`.
    const name = path.basename(folder);
    const artifact = path.basename(path.dirname(folder));
    const patched = readFileSync(inLibraries(folder, `${artifact}-${name}-client.jar`), 'utf8');
    expect(patched).toContain(`--clean, ${inVersions(version, `${version}.jar`)}`);
    // Takes the path after `--apply` up to the comma. The file behind it comes from the installer
    // and must still be readable after the installation.
    const data = /--apply, (\S+),/.exec(patched)![1]!;
    expect(readFileSync(data, 'utf8')).toBe('patches of the client');
    const mappings = inLibraries('net/minecraft/server', game, `server-${game}-mappings.txt`);
    expect(existsSync(mappings)).toBe(true);
    // Behind some virus scanners, Java can't download them.
    const clientMappings = inLibraries('net/minecraft/client', game, `client-${game}-mappings.txt`);
    // The mappings in the libraries must be the same bytes as those kept beside the version.
    expect(readFileSync(clientMappings)).toEqual(readFileSync(inVersions(version, 'client.txt')));

    // Progress is reported many times per phase, so the set reduces it to the phases that
    // occurred. Others may occur too, and their order isn't checked.
    const phases = new Set(installations.progress.map(({ phase }) => phase));
    expect([...phases]).toEqual(
      expect.arrayContaining([
        'downloading_installer',
        'processing_installer',
        'running_processors',
      ]),
    );
    expect(installations.progress.at(-1)).toMatchObject({
      overallPercentage: 100,
      currentFile: 'Processors complete',
    });
  });

  it('takes an old installer’s own library, which no repository has', async () => {
    const id = await install('forge', '1.12.2', '14.23.5.2768');
    const raw = '1.12.2-14.23.5.2768';
    const library = `net/minecraftforge/forge/${raw}/forge-${raw}.jar`;
    expect(existsSync(inLibraries(library))).toBe(true);
    // With the library gone and no repository to ask, the repair has to take it from the installer
    // again.
    rmSync(inLibraries(library));
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(existsSync(inLibraries(library))).toBe(true);
  });

  it('fetches an installer once, and checks a kept copy before it is used', async () => {
    const id = await install('forge', '1.20.1');
    const installer = path.join(INSTALLERS_DIR, 'forge', '1.20.1-47.2.0.jar');
    const sound = readFileSync(installer);
    const again = async (): Promise<string[]> => {
      // Forgets earlier requests, so that the returned extensions belong to this installation
      // alone.
      services.forge.requests.length = 0;
      expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
      return services.forge.requestsTo('/maven').map((request) => path.extname(request.path));
    };
    // No request means that the kept installer was used.
    expect(await again()).toEqual([]);
    writeFileSync(installer, 'damaged');
    // A damaged copy is noticed before use and costs exactly one new download of the jar.
    expect(await again()).toEqual(['.jar']);
    expect(readFileSync(installer)).toEqual(sound);

    // The whole of the loader's services is gone.
    services.forge.trouble('/', { status: 404 });
    // Without this, remembered answers could hide that a repair still needs the loader's services.
    getVersionCache().clearCache();
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
  });

  it('can be repaired once its build is listed no more', async () => {
    const id = await install('forge', '1.20.1');
    const before = await librariesNow();
    const raw = '1.20.1-47.2.0';
    // Two kinds of loss at once: a file made by processors is emptied, and the version's own jar
    // is removed.
    writeFileSync(inLibraries(`net/minecraftforge/forge/${raw}/forge-${raw}-client.jar`), '');
    rmSync(inVersions('1.20.1-forge-47.2.0', '1.20.1-forge-47.2.0.jar'));
    // The list now offers 47.1.0 but not the installed 47.2.0, and the downloads fail as well, so
    // the repair must do with what is kept on disk.
    const builds = { '1.20.1': ['1.20.1-47.1.0'] };
    services.forge.trouble('/files/maven-metadata.json', { body: builds });
    services.forge.trouble('/maven', { status: 404 });
    getVersionCache().clearCache();
    // Loads the shortened list before the repair, so that the old one can't answer for it.
    await getVersionCache().getModdedManifest('forge', { refresh: true });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(await librariesNow()).toEqual(before);
    expect(existsSync(inVersions('1.20.1-forge-47.2.0', '1.20.1-forge-47.2.0.jar'))).toBe(true);
  });

  it.each([
    ['', false],
    [', also behind a link', true],
  ])('brings back what processors have made, without a repair%s', async (_, isLinked) => {
    if (isLinked) {
      const elsewhere = `${LIBRARIES_DIR}-elsewhere`;
      mkdirSync(elsewhere);
      // On Windows a junction needs no special rights, unlike a symbolic link to a folder. Other
      // systems ignore this argument.
      symlinkSync(elsewhere, LIBRARIES_DIR, 'junction');
    }
    const id = await install('forge', '1.20.1');
    const before = await librariesNow();
    rmSync(forgeClient);
    // A missing file is enough for the processors to count as not done, which is why the plain
    // installation below runs them again.
    expect(await areProcessorsDone(await versionOf(id))).toBe(false);
    expect(await installOrRepairInstance(id, 'install')).toEqual({ success: true });
    expect(await librariesNow()).toEqual(before);
  });

  // `JSON.stringify` leaves out keys whose value is undefined, so the second case writes a mark
  // without `made`.
  it.each([
    ['', {}],
    [', also if an older launcher has made them', { made: undefined }],
  ])('repairs no files that a running game uses%s', async (_, changes) => {
    const id = await install('forge', '1.20.1');
    const other = await install('forge', '1.20.1');
    const markFile = inVersions('1.20.1-forge-47.2.0', '.processors-done');
    const mark = JSON.parse(readFileSync(markFile, 'utf8')) as object;
    writeFileSync(markFile, JSON.stringify({ ...mark, ...changes }));
    // From here on a run of the processors fails. The repair during the game succeeds because it
    // skips them, and the same repair after the game fails because it doesn't.
    planProcessors(other, { exit: 3 });
    installations.playing = [id];
    expect(await installOrRepairInstance(other, 'repair')).toMatchObject({ success: true });
    installations.playing = [];
    expect(await installOrRepairInstance(other, 'repair')).toMatchObject({ success: false });
  });

  it('can be played while another instance of the same build is repaired', async () => {
    const id = await install('forge', '1.20.1');
    const other = await install('forge', '1.20.1');
    // Keeps the repair busy for half a second, long enough to check the other instance in the
    // meantime.
    planProcessors(other, { sleep: 500 });
    const repair = installOrRepairInstance(other, 'repair');
    // The repair takes the old file away before the processors make the new one. The checks below
    // must fall into that gap.
    await until(() => expect(existsSync(forgeClient)).toBe(false));
    const files = new FilesReadyCheck(systemClock);
    // The files count as ready although one is missing at this moment, because it is being made
    // again.
    expect(await files.check(await versionOf(id))).toEqual({ ready: true });
    const instance = installations.instances.getInstance(id)!;
    // The launch itself has to wait for the file: it is there when this call returns, even though
    // the repair hasn't been awaited yet.
    await resolveAndVerifyVersion(instance, { files, report: () => {} });
    expect(existsSync(forgeClient)).toBe(true);
    expect(await repair).toMatchObject({ success: true });
  });

  it('can be played after the launcher was killed during the repair of another instance', async () => {
    const id = await install('forge', '1.20.1');
    // Leaves the state of an interrupted repair: the file is set aside under `.old` and no new one
    // has been made.
    renameSync(forgeClient, `${forgeClient}.old`);
    const files = new FilesReadyCheck(systemClock);
    // The check itself puts the file back, so no repair is needed before playing.
    expect(await files.check(await versionOf(id))).toEqual({ ready: true });
    expect(existsSync(forgeClient)).toBe(true);
  });

  it('completes another build without changing what other instances play with', async () => {
    const id = await install('neoforge', '1.20.4', '20.4.80-beta');
    // Both builds have this library made by a processor, so installing the second build could
    // overwrite it.
    const shared = Object.keys(await librariesNow()).find((file) => file.startsWith('standin/map'));
    // A recognizable content shows whether the file was replaced, since a new run would write
    // something else.
    writeFileSync(inLibraries(shared!), 'played with');
    const before = await librariesNow();
    const other = await create('neoforge', '1.20.4', '20.4.237');
    // The pause lets the test catch the job while its processors run, and the exit code then makes
    // that installation fail.
    planProcessors(other, { sleep: 500, exit: 3 });
    const job = { phase: 'running_processors' };
    await until(() => expect(installations.installer.getJob(other)).toMatchObject(job));
    // The game starts in the middle of the installation, so a check made only at its beginning
    // would miss it.
    installations.playing = [id];
    await installations.ended(other);
    expect(installations.isComplete(other)).toBe(false);
    // Even the failed installation leaves the first build's files as they were.
    expect(await librariesNow()).toMatchObject(before);
    planProcessors(other, {});
    expect(await installOrRepairInstance(other, 'install')).toMatchObject({ success: true });
    expect(await librariesNow()).toMatchObject(before);

    const patched = 'net/neoforged/neoforge/20.4.237/neoforge-20.4.237-client.jar';
    const sound = readFileSync(inLibraries(patched));
    // This file belongs to the second build alone, so it may be repaired while the first is
    // played. The shared library must still keep its content.
    writeFileSync(inLibraries(patched), 'damaged');
    expect(await installOrRepairInstance(other, 'repair')).toMatchObject({ success: true });
    expect(readFileSync(inLibraries(patched))).toEqual(sound);
    expect(await librariesNow()).toMatchObject(before);

    installations.playing = [];
    expect(await installOrRepairInstance(other, 'repair')).toMatchObject({ success: true });
    // Once nobody plays, the repair makes the shared library anew and the content written by the
    // test disappears.
    expect(readFileSync(inLibraries(shared!), 'utf8')).toContain('made by a processor');
  });

  it('runs processors also for an instance with a Java of its own', async () => {
    const id = await create('forge', '1.20.1');
    // This is the Node executable, which can't run Java classes. The installation can succeed only
    // if the processors get a different Java.
    installations.instances.updateInstance(id, { javaPath: process.execPath });
    await installations.ended(id);
    expect(ends).toEqual([id]);
  });

  it('shows the output of a processor that failed, and keeps the earlier files', async () => {
    const id = await install('forge', '1.20.1');
    const before = await librariesNow();
    planProcessors(id, { exit: 3, error: 'No space for patches' });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({
      success: false,
      error: 'Processor 0 (standin.Processor) exited with code 3.\nNo space for patches',
    });
    // What the processors had made before is back in place, so the instance stays complete and
    // playable despite the failed repair.
    expect(await librariesNow()).toEqual(before);
    expect(installations.isComplete(id)).toBe(true);

    // The program was killed in the middle of a repair.
    const version = await versionOf(id);
    const [made] = Object.keys(before).filter((file) => file.endsWith('-client.jar'));
    renameSync(inLibraries(made!), `${inLibraries(made!)}.old`);
    // Asking is enough to restore the file that was set aside, and no processor has to run for it.
    expect(await areProcessorsDone(version)).toBe(true);
    expect(await librariesNow()).toEqual(before);
  });

  // The first two phases are held up by a service that never answers. The last needs no such
  // trouble, as the planned sleep keeps its processor running.
  it.each([
    ['downloading_installer', () => services.forge.trouble('/maven', 'hang')],
    ['downloading_assets', () => services.mojang.trouble('/resources', 'hang')],
    ['running_processors', () => {}],
  ] as const)('ends at once when it is cancelled while %s', async (phase, stall) => {
    stall();
    const id = await create('forge', '1.20.1');
    // A minute is far beyond the 2 seconds allowed below, so a cancellation that waited for the
    // processor would fail the test.
    planProcessors(id, { sleep: 60_000 });
    await until(() => expect(installations.installer.getJob(id)).toMatchObject({ phase }));
    const start = performance.now();
    await installations.installer.cancelAndWait(id);
    expect(performance.now() - start).toBeLessThan(2000);
    expect(ends).toMatchObject([{ error: 'Installation cancelled' }]);
    expect(installations.isComplete(id)).toBe(false);
  });
});

describe('OptiFine', () => {
  const picked = path.join(INSTANCES_DIR, '..', 'picked.jar');
  const version = '1.20.1-optifine-HD_U_I6';
  const library = inLibraries('optifine/OptiFine/1.20.1_HD_U_I6/OptiFine-1.20.1_HD_U_I6.jar');
  beforeEach(async () => writeFileSync(picked, await optifineInstaller()));

  // Waits for the end but doesn't insist on success, so that tests of failures can use it and look
  // into `ends`.
  async function importPicked(): Promise<InstanceRecord> {
    const { instanceId } = await api.installation.importOptifine({ filePath: picked });
    await installations.ended(instanceId);
    return installations.instances.getInstance(instanceId)!;
  }

  it('is installed from a file that the player may delete afterwards', async () => {
    expect(await api.installation.previewOptifineFile(picked)).toEqual({
      recognized: true,
      mcVersion: '1.20.1',
      edition: 'HD_U_I6',
      optifineVersion: 'OptiFine_1.20.1_HD_U_I6',
      modCompatible: false,
      filename: 'picked.jar',
    });
    const record = await importPicked();
    expect(ends).toEqual([record.id]);
    expect(record).toMatchObject({
      name: 'OptiFine 1.20.1',
      gameType: 'optifine',
      versionId: version,
      installComplete: true,
    });
    expect(await versionOf(record.id)).toMatchObject({ jar: '1.20.1', gameType: 'optifine' });

    rmSync(picked);
    // With the picked file deleted too, the patched library can come only from a copy of the
    // installer that was kept.
    rmSync(library);
    expect(await installOrRepairInstance(record.id, 'repair')).toMatchObject({ success: true });
    expect(existsSync(library)).toBe(true);
    // The repair must not leave a second version of the wrapper beside the first.
    expect(readdirSync(inLibraries('optifine/launchwrapper-of'))).toHaveLength(1);
  });

  it('changes no file of another installer of the same edition, which may be a fake', async () => {
    const genuine = await importPicked();
    const before = await librariesNow();
    writeFileSync(picked, await optifineInstaller({ isFake: true }));
    const fake = await importPicked();
    // The same edition from a different file gets the suffix `-2` in both its version and its
    // loader, so the two share no patched library.
    expect(fake).toMatchObject({ versionId: `${version}-2`, loaderVersion: 'HD_U_I6-2' });
    for (const { id } of [genuine, fake]) {
      expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    }
    // Repairing both in turn must not let one overwrite the other's files.
    expect(await librariesNow()).toMatchObject(before);
    // The same file again is recognized and reuses its version; it doesn't become a third one.
    expect((await importPicked()).versionId).toBe(fake.versionId);
  });

  it('can be played if an earlier launcher has installed it, even after a repair that fails', async () => {
    const { id } = await importPicked();
    const stored = (await getVersionCache().readStoredVersion(version))!;
    // Relies on the order in the stored version: the patched library first, the wrapper second.
    const [patched, wrapper] = stored.libraries!;
    // All editions used to share this file.
    const shared = { ...wrapper!, name: 'optifine:launchwrapper-of:2.3' };
    const place = inLibraries(mavenPath(shared.name));
    mkdirSync(path.dirname(place));
    // Moving the wrapper and saving the version with the shared name imitates an older
    // installation on disk.
    renameSync(inLibraries(mavenPath(wrapper!.name)), place);
    await getVersionCache().save({ ...stored, libraries: [patched!, shared] });

    // With the runtime gone and both sources of Java failing, the first repair can't run the
    // patcher. One source recovers at the end of the first round, so the second repair succeeds.
    rmSync(RUNTIME_DIR, { recursive: true });
    services.mojang.trouble('/java', { status: 404 });
    services.foojay.trouble('/', { status: 404 });
    for (const success of [false, true]) {
      expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success });
      const files = new FilesReadyCheck(systemClock);
      // Checked after the failed repair as well as after the successful one, because neither may
      // cost the player a working installation.
      expect(await files.check(await versionOf(id))).toEqual({ ready: true });
      services.mojang.recover();
    }
  });

  it('is left as it is while a game plays with it', async () => {
    const [played, other] = [await importPicked(), await importPicked()];
    installations.playing = [played.id];
    // The inode number changes when a file is replaced by a new one, even if the content is the
    // same, so it reveals a needless patch.
    const { ino } = statSync(library);
    expect(await installOrRepairInstance(other.id, 'repair')).toMatchObject({ success: true });
    // As older launchers wrote it.
    writeFileSync(inVersions(version, '.optifine-done'), '{}');
    expect(await installOrRepairInstance(other.id, 'repair')).toMatchObject({ success: true });
    expect(statSync(library).ino).toBe(ino);
  });

  it('can be chosen again after a change to another version', async () => {
    const { id } = await importPicked();
    const change = async (versionEntry: VersionEntry) => {
      await installations.instances.changeInstanceVersion(id, { versionEntry });
      await installations.ended(id);
      return installations.isComplete(id);
    };
    // A version that an instance still uses isn't offered as a local one. It appears after the
    // change to 1.20.4 has left it unused.
    expect(await listLocalVersions()).toEqual([]);
    expect(await change((await getVersionCache().findVanillaVersion('1.20.4'))!)).toBe(true);
    const [left] = await listLocalVersions();
    expect(left).toMatchObject({ id: version });
    expect(await change(left!)).toBe(true);
    // The stored version brings back the game type and the game version as well, not just its id.
    expect(installations.instances.getInstance(id)).toMatchObject({
      versionId: version,
      gameType: 'optifine',
      minecraftVersion: '1.20.1',
    });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
  });

  it('says what is wrong with a file', async () => {
    const { installation } = api;
    // The preview reports an unrecognized file as a normal result, while the import of the same
    // file fails.
    writeFileSync(picked, 'no archive');
    expect(await installation.previewOptifineFile(picked)).toEqual({
      recognized: false,
      filename: 'picked.jar',
    });
    await expect(installation.importOptifine({ filePath: picked })).rejects.toThrow(
      'This file is not a recognized OptiFine installer',
    );
    rmSync(picked);
    await expect(installation.previewOptifineFile(picked)).rejects.toThrow(
      'The selected file no longer exists.',
    );
    await expect(installation.previewOptifineFile('')).rejects.toThrow('Invalid file path');
  });

  it('can’t be installed for a game version that is no longer offered', async () => {
    writeFileSync(picked, await optifineInstaller({ version: 'OptiFine_1.2.3_HD' }));
    // The import itself goes through, and the unavailable game version shows only as the error
    // with which the installation ends.
    await importPicked();
    const error =
      "Minecraft 1.2.3 is not available. OptiFine for this version can't be installed as a client.";
    expect(ends).toMatchObject([{ error }]);
  });

  it('can’t be repaired without its installer', async () => {
    const { id } = await importPicked();
    rmSync(path.join(INSTALLERS_DIR, 'optifine'), { recursive: true });
    expect(await installOrRepairInstance(id, 'repair')).toEqual({
      success: false,
      error: 'OptiFine installer jar is no longer available',
    });
    // The missing installer is a failure of its own: Java is installed, so it can't be the cause.
    expect(getJavaRuntimeManager().isInstalled('java-runtime-gamma')).toBe(true);
  });
});

describe('a client from another launcher', () => {
  // Spaces and parentheses in the id must survive as a folder name, since the library's path
  // contains it.
  const versionId = '1.20.1-OptiFine (mine)';
  const name = 'optifine:OptiFine:1.20.1_HD_U_I6';
  const library = inLibraries('launchers', versionId, mavenPath(name));

  /** Its first installation fails. */
  async function importClient(content: 'whole' | 'damaged' | 'missing'): Promise<string> {
    const version = { inheritsFrom: '1.20.1', broughtBy: 'launcher', mainClass: 'Main' } as const;
    await getVersionCache().save({ ...version, id: versionId, libraries: [{ name }] });
    if (content !== 'missing') {
      await writeZip([{ kind: 'data', data: Buffer.from(content), dest: 'a' }], library);
    }
    // Zeroes bytes 30 to 39, just past the fixed 30-byte header of the first ZIP entry. The file
    // keeps its length, so its size alone doesn't give the damage away.
    if (content === 'damaged') writeFileSync(library, readFileSync(library).fill(0, 30, 40));
    // The assets can't be fetched, which makes the first installation fail whatever the state of
    // the library. The service recovers afterwards, so a later failure has to come from the
    // library.
    services.mojang.trouble('/resources', { status: 404 });
    const { id } = await installations.instances.importCustomInstance({
      id: 'mine',
      name: 'Mine',
      directory: path.join(INSTANCES_DIR, 'mine'),
      versionId,
      minecraftVersion: '1.20.1',
      gameType: 'optifine',
    });
    await installations.ended(id);
    services.mojang.recover();
    return id;
  }

  it('can be repaired', async () => {
    const id = await importClient('whole');
    expect(installations.isComplete(id)).toBe(false);
    // The library has no other source, so both the installation and the repair must accept the
    // existing file and leave it in place.
    expect(await installOrRepairInstance(id, 'install')).toMatchObject({ success: true });
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: true });
    expect(existsSync(library)).toBe(true);
  });

  it.each(['damaged', 'missing'] as const)('names a %s file that nobody offers', async (state) => {
    const id = await importClient(state);
    expect(await installOrRepairInstance(id, 'repair')).toMatchObject({ success: false });
    // The failure names the file itself, so the player learns which one is lost.
    expect(ends.at(-1)).toMatchObject({
      installFailure: { reason: 'lost_version_files', detail: path.basename(library) },
    });
  });
});
