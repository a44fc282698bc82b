/*
 * Checks the steps of a launch, from old assets, native libraries and Java to the session's log
 * and the reporting of errors. The file steps work on real files below DATA_DIR, which is emptied
 * before each test, so no test sees what another wrote. Time comes from a ManualClock where a
 * result depends on it, and a stubbed runtime manager stands in for downloads that fail.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { ASSETS_DIR, DATA_DIR } from '../../core/paths.ts';
import { classifyInstallError } from '../../gamefiles/downloads/install-failure.ts';
import {
  getJavaRuntimeManager,
  type JavaRuntimeManager,
} from '../../gamefiles/java/runtime-manager.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { prepareProgramJava } from '../loaders/prepare-java.ts';
import { describeLaunchError, GameRunnerError } from './launch-error.ts';
import { prepareJava } from './launch-java.ts';
import { prepareLegacyAssets } from './legacy-assets.ts';
import { extractNativesForLaunch } from './run-natives.ts';
import { RuntimeChecks } from './runtime-checks.ts';
import { GameSessionLog } from './session-log.ts';

/**
 * Only the folder is filled in; a test that needs more fields spreads this object and adds them.
 */
const instance = { directory: path.join(DATA_DIR, 'one') } as InstanceRecord;

beforeEach(() => rmSync(DATA_DIR, { recursive: true, force: true }));

function write(file: string, text: string): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

// The first two kinds of index name the folder in which the sounds must appear. The third has no
// target, and nothing may be written for it.
test.each([
  ['virtual', path.join(ASSETS_DIR, 'virtual/old')],
  ['map_to_resources', path.join(instance.directory, 'resources')],
  ['modern', undefined],
])('old assets are laid out by name, without unsafe names (%s index)', async (kind, target) => {
  // A hash has 40 characters, and its first two name the folder of the object, here "objects/ab".
  const hash = 'ab'.padEnd(40, '0');
  // Only the first two entries can be laid out. The others have a name that leads out of the
  // target, a hash that is a path, an object that isn't on the disk, and no data at all. None of
  // them may stop the rest.
  const objects = {
    'sound/step.ogg': { hash },
    'sound/mine.ogg': { hash },
    '../../escaped.ogg': { hash },
    'bad.ogg': { hash: '../../../secret' },
    'gone.ogg': { hash: 'cd'.padEnd(40, '0') },
    'null.ogg': null,
  };
  write(path.join(ASSETS_DIR, 'indexes/old.json'), JSON.stringify({ [kind]: true, objects }));
  write(path.join(ASSETS_DIR, 'objects/ab', hash), 'sound');
  // This file is there before the launch and differs from the stored object, so it shows whether a
  // player's change is overwritten.
  if (target) write(path.join(target, 'sound/mine.ogg'), 'changed by the player');
  await prepareLegacyAssets({ assetIndex: { id: 'old' } } as ResolvedVersion, instance);
  // The whole data folder is searched, so a file that escaped from the target is found as well,
  // and so is a temporary file left behind. The stored object has no extension and doesn't count.
  const all = (readdirSync(DATA_DIR, { recursive: true }) as string[]).filter((name) =>
    /\.(ogg|tmp)$/.test(name),
  );
  if (!target) return expect(all).toEqual([]);
  const files = ['mine.ogg', 'step.ogg'].map((name) => path.join(target, 'sound', name));
  expect(all.sort()).toEqual(files.map((file) => path.relative(DATA_DIR, file)));
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual([
    'changed by the player',
    'sound',
  ]);
});

// The clock stands at 5, which gives the new folder its name. Of the three older folders,
// natives-1 has the lowest number and is the one removed.
test('each run has a folder for its native libraries; two older ones stay', async () => {
  const clock = new ManualClock(5);
  const bin = path.join(instance.directory, 'bin');
  for (const name of ['natives-1', 'natives-2', 'natives-3']) write(path.join(bin, name, 'a'), '');
  const version = { libraries: [], gameArch: 'x64' } as unknown as ResolvedVersion;
  const folder = await extractNativesForLaunch(instance, version, clock);
  expect(folder).toBe(path.join(bin, 'natives-5'));
  expect(readdirSync(bin)).toEqual(['natives-2', 'natives-3', 'natives-5']);
});

test('a Java runtime that passed its check is not looked at again for five minutes', async () => {
  const clock = new ManualClock();
  // The failure comes first, to show that it isn't remembered: the second call checks again and
  // succeeds, and the third is answered without a check. Three calls thus make two checks.
  const results = [{ success: false, error: 'broken' }, { success: true }, { success: true }];
  let checks = 0;
  const verifyAndRepair = async () => {
    // The counter picks the result and also tells how often the runtime was really looked at.
    const result = { skipped: false, corrupted: false, repaired: false, ...results[checks++]! };
    return result;
  };
  const runtime = new RuntimeChecks({ verifyAndRepair }, clock);
  const check = async () => (await runtime.check('java', { onDamage: () => {} })).success;
  expect([await check(), await check(), await check(), checks]).toEqual([false, true, true, 2]);
  // One millisecond short of five minutes, the earlier success still counts. The next millisecond
  // makes it 300,000, and the runtime is checked again.
  clock.advance(299_999);
  await check();
  expect(checks).toBe(2);
  clock.advance(1);
  await check();
  expect(checks).toBe(3);
});

const OLD_FORGE: Partial<ResolvedVersion> = {
  javaVersion: { component: 'jre-legacy', majorVersion: 8 },
  libraries: [{ name: 'net.minecraftforge:minecraftforge:9.11.1.1345' }],
};
const BABRIC: Partial<ResolvedVersion> = {
  javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 },
  gameJavaVersion: { component: 'jre-legacy', majorVersion: 8 },
  libraries: [],
};

// Downloads fail in all these cases, so a launch succeeds only with a runtime that is already
// installed and may stand in for the wanted one. An undefined result means that the launch was
// refused, as when the player chose a Java that can't be had.
test.each<
  [
    string,
    Partial<ResolvedVersion>,
    { installed?: string; javaComponent?: string },
    string | undefined,
  ]
>([
  ['old Forge', OLD_FORGE, {}, 'jre-legacy'],
  ['old Forge, without another Java,', OLD_FORGE, { installed: '' }, undefined],
  ['Babric', BABRIC, {}, 'jre-legacy'],
  ['Babric with a chosen Java', BABRIC, { javaComponent: 'java-runtime-delta' }, undefined],
])('where its Java can’t be had, %s starts with $3', async (_, version, given, used) => {
  const { installed = 'jre-legacy', javaComponent } = given;
  const java: Partial<JavaRuntimeManager> = {
    isInstalled: (name) => name === installed,
    // With nothing awaited, prepareJava goes on to the result of the download, which is the
    // failure below, instead of starting early with the installed runtime.
    isAwaited: () => false,
    downloadComponent: async () => ({ success: false, error: 'no network' }),
    // Null for all but the installed runtime, so prepareJava can't return a path to one that isn't
    // there.
    getExecutablePath: (name) => (name === installed ? name : null),
    getInstalledVersion: () => null,
    findMajor: async () => null,
    expectMajor() {},
    verifyAndRepair: async () => ({
      skipped: true,
      corrupted: false,
      repaired: false,
      success: true,
    }),
  };
  const manager = java as JavaRuntimeManager;
  const tools = { java: manager, checks: new RuntimeChecks(manager), report: () => {} };
  const resolved = { gameArch: 'x64', ...version } as ResolvedVersion;
  const launch = prepareJava({ ...instance, javaComponent }, resolved, tools);
  expect(await launch.catch(() => undefined)).toBe(used);
});

test.runIf(platformInfo.isLinux)(
  'a Mac without Rosetta gets its command, at a launch and at an installation',
  async () => {
    const version = {
      javaVersion: { component: 'jre-legacy@intel', majorVersion: 8 },
      libraries: [] as unknown[],
    } as ResolvedVersion;
    const java = getJavaRuntimeManager();
    const tools = { java, checks: new RuntimeChecks(java), report: () => {} };
    const run = { signal: new AbortController().signal, onProgress: () => {} };
    // The platform's data is shared by all code in the process, so it is put back even if an
    // expectation fails.
    Object.assign(platformInfo, { isMacOS: true });
    try {
      const launch = prepareJava(instance, version, tools).catch(describeLaunchError);
      const details = 'softwareupdate --install-rosetta';
      expect(await launch).toMatchObject({ code: 'ROSETTA_MISSING', details });
      const purpose = { what: 'OptiFine', task: 'patch OptiFine' };
      const install = prepareProgramJava(run, version, purpose).catch(classifyInstallError);
      expect(await install).toMatchObject({ reason: 'rosetta_missing', detail: details });
    } finally {
      Object.assign(platformInfo, { isMacOS: false });
    }
  },
);

// Of 6251 lines, 1 to 1000 and 1252 to 6251 are kept. The 251 between them give way to one line
// that tells their number, which makes 6001. The line appended before the start belongs to no run
// and is dropped.
test('a session keeps its first 1000 lines and its last 5000', () => {
  const sessions = new GameSessionLog();
  sessions.append('one', 'before any run');
  sessions.start('one');
  for (let i = 1; i <= 6251; i++) sessions.append('one', String(i));
  const lines = sessions.getLines('one');
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([6001, '1', '6251']);
  expect(lines.slice(999, 1002)).toEqual(['1000', '[tarnwick: 251 lines left out]', '1252']);
  sessions.finish('one', { state: 'stopped', exitCode: 0 });
  // The lines outlast the end of the run and go only when the session is cleared.
  expect(sessions.getSession('one')).toEqual({ state: 'stopped', exitCode: 0, lines });
  sessions.clear('one');
  expect(sessions.getSession('one')).toBeUndefined();
});

/**
 * An error of the launcher with its own code, around the cause that each case supplies.
 */
const nativesFailure = (cause: Error) =>
  new VersionManagerError('NATIVE_EXTRACTION_FAILED', 'natives', cause);

// The cases cover each way to a code: one given by the launch itself, a system code, an unknown
// code, and a cause that outranks the error around it or, having no code, leaves the decision to
// it. In the last case the text is the message itself, so neither code nor details are set.
test.each([
  [new GameRunnerError('JAVA_NOT_FOUND', 'No Java'), 'JAVA_NOT_FOUND', undefined],
  [Object.assign(new Error('full'), { code: 'ENOSPC' }), 'LAUNCH_NO_SPACE', 'full'],
  [Object.assign(new Error('busy'), { code: 'ETXTBSY' }), 'LAUNCH_BLOCKED', 'busy'],
  [Object.assign(new Error('odd'), { code: 'EODD' }), 'LAUNCH_FAILED', 'odd'],
  [nativesFailure(new Error('no ZIP')), 'LAUNCH_FILES_BROKEN', 'natives'],
  [nativesFailure(Object.assign(new Error(), { code: 'ENOSPC' })), 'LAUNCH_NO_SPACE', 'natives'],
  [new TypeError('x is not a function'), 'LAUNCH_FAILED', 'x is not a function'],
  [new Error(''), 'LAUNCH_FAILED', undefined],
  ['a text', 'LAUNCH_FAILED', 'a text'],
  [new Error('Native extraction timed out after 60 seconds'), undefined, undefined],
])('the launch error "%s" is reported as %s', (error, code, details) => {
  const failure = describeLaunchError(error);
  expect([failure.code, failure.details]).toEqual([code, details]);
  // Even an error without a text must give the player something to read.
  expect(failure.message).not.toBe('');
});
