/*
 * Checks the command that starts the game: its arguments, their order, its folder and its
 * environment. Most tests describe only what differs from a plain Fabric instance; `build` fills
 * in the rest, runs the real `LaunchCommandBuilder` with fixed surroundings, and returns the
 * finished command for comparison. The files whose existence the builder checks lie in one
 * temporary folder, which all tests share. The last tests call the parsers of launch options
 * directly.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { VERSION } from '../../core/version.ts';
import { shortCommand } from '../../gamefiles/java/java-command.ts';
import type { Platform } from '../../gamefiles/libraries/platform.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { LaunchCommandBuilder, type LaunchCommandOptions } from './command.ts';
import { effectiveLaunchOptions, keepLastCollector, parseEnvVars } from './launch-options.ts';

const LINUX: Platform = { os: 'linux', arch: 'x64', version: '6.1' };
const WINDOWS: Platform = { os: 'windows', arch: 'x64', version: '10.0' };

const desktop = new RecordingPlatform();
setPlatform(desktop);

/**
 * Gets its value in `beforeAll`, after the tables of `test.each` have been evaluated. Hence `at`
 * may be called inside tests and hooks, but not in a table, where `home` is still undefined.
 */
let home: string;
const at = (...parts: string[]) => path.join(home, ...parts);

beforeAll(() => {
  home = mkdtempSync(path.join(tmpdir(), 'command-'));
  // Empty files are enough, because the builder only asks whether the icon and the agent exist.
  // The icon lies in the second of the two places that it tries.
  mkdirSync(at('assets', 'icons'), { recursive: true });
  writeFileSync(at('assets', 'icons', 'minecraft.icns'), '');
  writeFileSync(at('agent.jar'), '');
});
afterAll(() => rmSync(home, { recursive: true }));

/**
 * The merge is shallow: a test that passes `arguments` replaces all three lists and so must name
 * each of them.
 */
function versionOf(changes: Partial<ResolvedVersion> = {}): ResolvedVersion {
  return {
    id: 'fabric-1.20.4',
    type: 'release',
    gameType: 'fabric',
    mainClass: 'Main',
    arguments: {
      game: ['--version', '${version_name}'],
      jvm: ['-cp', '${classpath}'],
      defaultUserJvm: [],
    },
    libraries: [{ name: 'g:a:1' }],
    jar: '1.20.4',
    assets: '12',
    assetIndex: { id: '12', url: '', sha1: '', size: 1 },
    javaVersion: { component: 'java-runtime-gamma', majorVersion: 17 },
    gameArch: 'x64',
    ...changes,
  };
}

interface Setup extends Partial<Omit<LaunchCommandOptions, 'version' | 'instance'>> {
  version?: Partial<ResolvedVersion>;
  instance?: Partial<InstanceRecord>;
  platform?: Platform;
  env?: NodeJS.ProcessEnv;
}

/**
 * Memory, folders and environment are fixed here, so results don't depend on the machine. The
 * record has `compatibilityMode` on, which keeps the skin agent out unless a test turns it off.
 * Other options come last in their object and win over the defaults.
 */
function build({ version, instance, platform = LINUX, env = {}, ...options }: Setup = {}) {
  const record: InstanceRecord = {
    id: 'one',
    name: 'One',
    type: 'custom',
    versionId: 'fabric-1.20.4',
    gameType: 'fabric',
    minecraftVersion: '1.20.4',
    directory: at('one'),
    createdAt: '',
    playTime: 0,
    compatibilityMode: true,
    ...instance,
  };
  return new LaunchCommandBuilder(
    {
      javaPath: at('java', 'bin', 'java'),
      gameDirectory: at('one'),
      nativesDirectory: at('natives'),
      version: versionOf(version),
      instance: record,
      ...options,
    },
    {
      platform,
      env,
      assetsDir: at('assets'),
      librariesDir: at('libraries'),
      versionsDir: at('versions'),
      settings: { defaultOptions: {} },
      memoryMb: 4096,
      totalMb: 8192,
      skinAgentJar: at('agent.jar'),
    },
  ).build();
}

const LENIENT = ['-XX:+UnlockExperimentalVMOptions', '-XX:+IgnoreUnrecognizedVMOptions'];
/**
 * Written out again rather than imported, so that a change to the builder's list fails here until
 * it is repeated on purpose.
 */
const HARDENING = [
  '-XX:+UnlockDiagnosticVMOptions',
  '-XX:+IgnoreUnrecognizedVMOptions',
  '-XX:-UseBASE64Intrinsics',
  '-Dlog4j2.formatMsgNoLookups=true',
  '-Djava.rmi.server.useCodebaseOnly=true',
  '-Dcom.sun.jndi.ldap.object.trustURLCodebase=false',
  '-Dcom.sun.jndi.rmi.object.trustURLCodebase=false',
  '-Dcom.sun.jndi.cosnaming.object.trustURLCodebase=false',
];

// Compares the whole list, because order has meaning: what stands before the main class goes to
// Java, and the rest to the game. The player's ` -xmx9G` vanishes in spite of its space and lower
// case, since the heap size comes from the memory setting. His `${version_name}` stays as typed,
// because only the version's arguments get their placeholders filled. Without a width and height,
// no window size is added.
test('all arguments stand in their order', () => {
  const command = build({
    instance: {
      compatibilityMode: false,
      dns: true,
      lan: true,
      jvmArgs: ['-XX:+UseZGC', ' -xmx9G'],
      gameArgs: ['--keep', '${version_name}'],
      resolution: { fullscreen: true },
    },
    version: {
      logging: {
        client: {
          argument: '-Dlog=${path}',
          file: { id: 'log.xml', url: '', sha1: '', size: 1 },
          type: 'log4j2-xml',
        },
      },
    },
  });
  // The folder and the file are named after the version's `jar`, not after its `id`, which is
  // "fabric-1.20.4" here.
  const clientJar = at('versions', '1.20.4', '1.20.4.jar');
  expect(command.args).toEqual([
    '-Xmx4096M',
    '-Xms512M',
    ...LENIENT,
    '-XX:+UseZGC',
    `-javaagent:${at('agent.jar')}`,
    '-Dtarnwick.dns=true',
    '-Dtarnwick.lan=true',
    ...HARDENING,
    `-Djava.library.path=${at('natives')}`,
    '-Dminecraft.launcher.brand=Tarnwick',
    `-Dminecraft.launcher.version=${VERSION}`,
    '-DMcEmu=net.minecraft.client.main.Main',
    `-Dminecraft.client.jar=${clientJar}`,
    '-cp',
    `${at('libraries', 'g', 'a', '1', 'a-1.jar')}:${clientJar}`,
    `-Dlog=${at('assets', 'log_configs', 'log.xml')}`,
    'Main',
    '--version',
    'fabric-1.20.4',
    '--fullscreen',
    '--keep',
    '${version_name}',
  ]);
  expect(command).toMatchObject({ executable: at('java', 'bin', 'java'), cwd: at('one') });
});

describe('options of the JVM', () => {
  // The suggested `-Xmx2G` must not appear in any result, as the launcher sets the heap itself.
  const suggested = { game: [], jvm: [], defaultUserJvm: ['-Xmx2G', '-XX:+Suggested'] };
  // In this pasted command, `java`, `-Xmx` with its loose `4G`, and `-jar` with its file must go.
  // `b=c` stays as the value of `--add-opens`, whereas the `1` after `--port` is dropped.
  const pasted = 'java -Xmx 4G --add-opens b=c @d -jar e.jar --port 1 -Df';

  // The machine has 8192 MB. A choice of 8192 is not above that and stays, while 9216 is and
  // becomes 6144. The lower limit is the smaller of 512 and the maximum, so 256 gives 256 twice.
  // In the last row the version's collector comes later and removes only `-XX:+UseG1GC`; the usual
  // tuning options remain, so `-XX:G1NewSizePercent=20` moves up.
  test.each<[string, Setup, string[]]>([
    ['the player’s memory', { instance: { memoryMax: 3072 } }, ['-Xmx3072M', '-Xms512M']],
    ['all memory, if the player wants it', { instance: { memoryMax: 8192 } }, ['-Xmx8192M']],
    ['less than was chosen on a larger computer', { instance: { memoryMax: 9216 } }, ['-Xmx6144M']],
    ['very little memory', { instance: { memoryMax: 256 } }, ['-Xmx256M', '-Xms256M']],
    [
      'what the version suggests',
      { version: { arguments: suggested } },
      ['-Xmx4096M', '-Xms512M', '-XX:+Suggested', HARDENING[0]!],
    ],
    [
      'nothing that is suggested, when the player set only heap sizes',
      { version: { arguments: suggested }, instance: { jvmArgs: ['-Xms1G'] } },
      ['-Xmx4096M', '-Xms512M', ...LENIENT, HARDENING[0]!],
    ],
    [
      'only options from the command of a server, with the values that follow them',
      { instance: { jvmArgs: pasted.split(' ') } },
      ['-Xmx4096M', '-Xms512M', ...LENIENT, '--add-opens', 'b=c', '@d', '--port', '-Df'],
    ],
    [
      'the usual collector, when nobody says anything',
      { instance: { jvmArgs: ['  '] } },
      ['-Xmx4096M', '-Xms512M', '-XX:+UnlockExperimentalVMOptions', '-XX:+UseG1GC'],
    ],
    [
      'the version’s own collector in place of the usual one',
      { version: { arguments: { game: [], jvm: ['-XX:+UseZGC'], defaultUserJvm: [] } } },
      ['-Xmx4096M', '-Xms512M', '-XX:+UnlockExperimentalVMOptions', '-XX:G1NewSizePercent=20'],
    ],
  ])('take %s', (_, setup, expected) => {
    // Only the start of the list is compared. Rows that end in `HARDENING[0]` thereby also prove
    // that no further option of the player or the version follows.
    expect(build(setup).args.slice(0, expected.length)).toEqual(expected);
  });
});

// The language is the part before the first hyphen and must match as a whole: "arn" begins with
// "ar" but is another language. The last row leaves "en-US" behind, so later tests get no language
// options.
test.each([
  ['tr-TR', true],
  ['az-Latn-AZ', true],
  ['ar', true],
  ['fa-IR', true],
  ['ckb-IQ', true],
  ['arn-CL', false],
  ['en-US', false],
])('mods get English rules for names on a system in %s: %s', (locale, isEnglish) => {
  desktop.system.locale = locale;
  const { args } = build({ instance: { jvmArgs: ['-Duser.language=de'] } });
  const languages = args.filter((arg) => arg.startsWith('-Duser.'));
  const english = isEnglish ? ['-Duser.language=en', '-Duser.country=GB'] : [];
  // Of equal options, Java takes the last one.
  expect(languages).toEqual([...english, '-Duser.language=de']);
});

// Only the switches that turn a collector on are removed; tuning options and switches that turn
// one off stay. In the fourth row G1 is turned on and off again, so ZGC is the last one that
// counts. In the last row no collector remains on, and the list is left alone.
test.each([
  ['-XX:+UseG1GC -XX:G1HeapRegionSize=16M -XX:+UseZGC', '-XX:G1HeapRegionSize=16M -XX:+UseZGC'],
  // Two options can belong to one collector.
  [
    '-XX:+UseParNewGC -XX:+UseG1GC -XX:+UseConcMarkSweepGC',
    '-XX:+UseParNewGC -XX:+UseConcMarkSweepGC',
  ],
  ['-XX:+UseParallelGC -XX:+UseParallelOldGC', '-XX:+UseParallelGC -XX:+UseParallelOldGC'],
  ['-XX:+UseZGC -XX:+UseG1GC -XX:-UseG1GC', '-XX:+UseZGC -XX:-UseG1GC'],
  ['-XX:-UseG1GC -XX:+UseParallelGC', '-XX:-UseG1GC -XX:+UseParallelGC'],
  ['-XX:+UseG1GC -XX:-UseG1GC', '-XX:+UseG1GC -XX:-UseG1GC'],
])('of the collectors in %j the last one counts', (args, expected) => {
  expect(keepLastCollector(args.split(' ')).join(' ')).toBe(expected);
});

describe('placeholders', () => {
  // `$&`, `$'` and `$1` have a meaning in a replacement text of `String.replace`. The name only
  // survives because the values are filled in by a function.
  const account = {
    id: 'a',
    type: 'microsoft' as const,
    username: "$& $' $1",
    uuid: '0a-1b',
    accessToken: 'secret',
  };

  // Text is filled in once: a profile named `${classpath}` isn't expanded again. `${constructor}`
  // becomes empty like any unknown name, because the values lie in a `Map`, which doesn't find
  // what objects inherit. The hyphens of the UUID are removed for `auth_uuid` but kept in the
  // session.
  test.each<[string, string, Setup]>([
    ['${auth_player_name}/${auth_uuid}', "$& $' $1/0a1b", { account }],
    ['${auth_access_token} ${auth_session}', 'secret token:secret:0a-1b', { account }],
    ['${auth_access_token} ${auth_session}', '- -', { account: { ...account, accessToken: '' } }],
    ['<${auth_player_name}${auth_uuid}>', '<>', {}],
    [
      '${profile_name} ${unknown}.${constructor}',
      '${classpath} .',
      { instance: { name: '${classpath}' } },
    ],
    ['${resolution_width}x${resolution_height}', '854x480', {}],
    ['${resolution_width}', '1000', { instance: { resolution: { width: 1000 } } }],
    [
      '${quickPlayMultiplayer}|${quickPlaySingleplayer}|${quickPlayPath}',
      'mc.example|| file',
      {
        quickplay: {
          type: 'multiplayer',
          identifier: 'mc.example',
          name: '',
          quickPlayPath: ' file',
        },
      },
    ],
  ])('fill %s in', (text, expected, setup) => {
    const lists = { game: [text], jvm: [], defaultUserJvm: [] };
    // The text is the last argument because nothing is added after it: no row has `--username`,
    // which the window size needs, and the row with a server names `quickPlayMultiplayer` itself.
    expect(build({ ...setup, version: { arguments: lists } }).args.at(-1)).toBe(expected);
  });

  // Of the three features only the window size is set. Quick play would need a `quickPlayPath`,
  // and the demo is never on. An allowed entry adds its whole `value` list, with placeholders
  // filled in.
  test('arguments for a feature come only with it', () => {
    const feature = (name: string) => ({
      rules: [{ action: 'allow', features: { [name]: true } }],
      value: [`--${name}`, '${resolution_width}'],
    });
    const names = ['is_demo_user', 'has_custom_resolution', 'has_quick_plays_support'];
    const lists = { game: names.map(feature), jvm: [], defaultUserJvm: [] };
    const resolution = { width: 1, height: 2 };
    const { args } = build({ version: { arguments: lists }, instance: { resolution } });
    expect(args.slice(args.indexOf('Main') + 1)).toEqual(['--has_custom_resolution', '1']);
  });
});

// The size is added only if the version knows `--username` and has no `${resolution_width}` of its
// own. In the second row the placeholder already yields the 1, so nothing is added.
test.each([
  [
    ['--username', 'A'],
    ['--username', 'A', '--width', '1', '--height', '2'],
  ],
  [
    ['--username', '${resolution_width}'],
    ['--username', '1'],
  ],
  // The oldest versions take a name and a session, and nothing that has a name.
  [
    ['A', '-'],
    ['A', '-'],
  ],
])('the window gets its size once, where the game knows how: %j', (game, expected) => {
  const { args } = build({
    instance: { resolution: { width: 1, height: 2 } },
    version: { arguments: { game, jvm: [], defaultUserJvm: [] } },
  });
  expect(args.slice(args.indexOf('Main') + 1)).toEqual(expected);
});

describe('a server to join', () => {
  // The builder searches the version's arguments for "quickPlayMultiplayer". Finding it here, it
  // leaves out `--server`, and the address goes through unsplit.
  const modern = [{ rules: [], value: ['--quickPlayMultiplayer', '${quickPlayMultiplayer}'] }];

  // An address is split at its colons. "mc.example:" has an empty port, which is left out, and
  // "2001:db8::1" has more than two parts, so it is passed on whole.
  test.each([
    ['mc.example:25566', [], ['--server', 'mc.example', '--port', '25566']],
    ['mc.example', [], ['--server', 'mc.example']],
    ['mc.example:', [], ['--server', 'mc.example']],
    ['2001:db8::1', [], ['--server', '2001:db8::1']],
    ['mc.example:1', modern, ['--quickPlayMultiplayer', 'mc.example:1']],
  ])('%s is named in the way that the version knows (%#)', (identifier, game, expected) => {
    const { args } = build({
      quickplay: { type: 'multiplayer', identifier, name: '' },
      version: { arguments: { game, jvm: [], defaultUserJvm: [] } },
    });
    expect(args.slice(args.indexOf('Main') + 1)).toEqual(expected);
  });
});

// The library's group `org.lwjgl.lwjgl` marks a version with LWJGL 2. The program is never run; a
// file of its name in any folder of `PATH` is enough.
test('an old version on Linux asks the X server for the screen if there is no `xrandr`', () => {
  writeFileSync(at('xrandr'), '');
  const version = { libraries: [{ name: 'org.lwjgl.lwjgl:lwjgl:2' }] };
  const argsWith = (PATH: string) => build({ version, env: { PATH } }).args;
  expect(argsWith('/nowhere')).toContain('-DLWJGL_DISABLE_XRANDR=true');
  expect(argsWith(`/nowhere:${home}`)).not.toContain('-DLWJGL_DISABLE_XRANDR=true');
});

describe('other systems', () => {
  test('a Mac starts new versions on its first thread and shows the game in the dock', () => {
    const mac: Platform = { os: 'osx', arch: 'arm64', version: '23.1' };
    const { args } = build({ platform: mac, instance: { name: 'My World' } });
    expect(args).toContain('-XstartOnFirstThread');
    expect(args).toContain('-Xdock:name=My World');
    expect(args).toContain(`-Xdock:icon=${at('assets', 'icons', 'minecraft.icns')}`);
    // Only the library differs from the first build, so the missing option is due to LWJGL 2.
    const old = build({
      platform: mac,
      version: { libraries: [{ name: 'org.lwjgl.lwjgl:lwjgl:2' }] },
    });
    expect(old.args).not.toContain('-XstartOnFirstThread');
  });

  test.each([
    ['arm64', 'x64', true],
    ['arm64', 'arm64', false],
    ['x64', 'x64', false],
  ])(
    'on a Mac with %s, a game for %s has no early window of Forge: %s',
    (arch, gameArch, isOff) => {
      // What counts is whether the game's architecture differs from the machine's, as then the
      // game runs in Rosetta.
      const mac: Platform = { os: 'osx', arch, version: '23.1' };
      const { args } = build({ platform: mac, version: { gameArch } });
      expect(args.includes('-Dfml.earlyprogresswindow=false')).toBe(isOff);
    },
  );

  // The player's `PATH` must remove the inherited `Path` instead of standing beside it. The
  // semicolon after the library shows that the separator follows the given platform, not the one
  // that runs the test.
  test('on Windows a variable has one value, however it is written', () => {
    const { args, env } = build({
      platform: WINDOWS,
      env: { Path: 'old', HOME: 'h' },
      instance: { envVars: 'PATH=new' },
    });
    expect(args.find((arg) => arg.includes('1.jar;'))).toBeDefined();
    expect(env).toEqual({ HOME: 'h', PATH: 'new', MINECRAFT_JRE_LOCATION: at('java') });
  });

  test('on Windows a class path that is too long for a command reaches Java as a variable', () => {
    const names = Array.from({ length: 350 }, (_, i) => `org.example.libraries:library-${i}:1.0`);
    const libraries = names.map((name) => ({ name }));
    const long = build({ platform: WINDOWS, version: { libraries } });
    const { args, env } = shortCommand(long);
    const classpath = long.args[long.args.indexOf('-cp') + 1]!;
    // These are the 350 libraries and the client jar.
    expect(classpath.split(';')).toHaveLength(351);
    expect(env).toEqual({ ...long.env, CLASSPATH: classpath });
    // Both `-cp` and its value must go, while the other arguments keep their order. A short
    // command comes back unchanged.
    expect(args).toEqual(long.args.filter((arg) => arg !== '-cp' && arg !== classpath));
    const short = build({ platform: WINDOWS });
    expect(shortCommand(short)).toEqual(short);
  });
});

// Each layer overwrites the one before: the launcher's environment, the graphics variables, the
// player's own, and last the home of Java, which is two levels above the executable.
// `_JAVA_OPTIONS` is emptied, or Java would take its `-Xmx1G` over the chosen memory.
test('the player’s variables win over all but the home of Java', () => {
  const { env } = build({
    env: { _JAVA_OPTIONS: '-Xmx1G', A: 'launcher', B: 'launcher', C: 'launcher' },
    extraEnv: { B: 'graphics', C: 'graphics' },
    instance: { envVars: 'C=player\nMINECRAFT_JRE_LOCATION=elsewhere' },
  });
  expect(env).toEqual({
    _JAVA_OPTIONS: '',
    A: 'launcher',
    B: 'graphics',
    C: 'player',
    MINECRAFT_JRE_LOCATION: at('java'),
  });
});

test.each<[string, string | undefined, 'own' | 'game’s' | 'no']>([
  ['2.0-beta9', undefined, 'own'],
  ['2.8.1', '%msg%n', 'own'],
  ['2.8.1', '%msg{nolookups}%n', 'game’s'],
  ['2.0-beta9', '<RegexFilter', 'game’s'],
  ['2.0-beta9-fixed', '%msg%n', 'game’s'],
  ['2.10.0', '%msg%n', 'game’s'],
  ['2.17.1', undefined, 'no'],
])('log4j %s, whose game has the settings %j, gets %s settings', (log4j, settings, expected) => {
  const file = { id: 'game.xml', url: '', sha1: '', size: 1 };
  const games = at('assets', 'log_configs', file.id);
  // All rows share this file, so each one writes it anew. Without settings it is empty, and the
  // version doesn't mention it.
  mkdirSync(path.dirname(games), { recursive: true });
  writeFileSync(games, settings ?? '');
  const client = { argument: '-Dlog4j.configurationFile=${path}', file, type: '' };
  const { args } = build({
    version: {
      libraries: [{ name: `org.apache.logging.log4j:log4j-core:${log4j}` }],
      logging: settings === undefined ? {} : { client },
    },
  });
  // The dot matters: the hardening option `-Dlog4j2.formatMsgNoLookups` is also present and must
  // not be found instead. The launcher's own settings are named by a URL, the game's by a plain
  // path.
  const named = args.find((arg) => arg.startsWith('-Dlog4j.'))?.split('=')[1];
  if (expected === 'own') expect(readFileSync(new URL(named!), 'utf8')).toContain('<RegexFilter');
  else expect(named).toBe(expected === 'no' ? undefined : games);
});

// The jar's path is built in the constructor and that of the log settings in `build()`. The helper
// runs both, so either refusal reaches the test.
test('refuses version descriptions whose paths lead out of the folders', () => {
  expect(() => build({ version: { jar: '../../evil' } })).toThrow(/^Refusing /);
  const client = {
    argument: '${path}',
    file: { id: '../x', url: '', sha1: '', size: 1 },
    type: '',
  };
  expect(() => build({ version: { logging: { client } } })).toThrow(/^Refusing /);
});

// A name is trimmed, but its value keeps its spaces and loses only the line break. The first "="
// separates the two, so "B=3=4" gives "3=4", and it replaces the earlier B. Notes, lines without a
// name and lines without "=" are skipped.
test('the player’s environment variables are read line by line', () => {
  const text = '   # a note = 1\r\nA = b \r\n=nameless\nno value\nB=1=2\nB=3=4\n';
  expect(parseEnvVars(text)).toEqual({ A: ' b ', B: '3=4' });
});

// A blank text and a number leave no usable Java option, so the general ones apply, trimmed.
// `envVars` is taken whole: B=1 isn't merged in. The cast is needed because the types don't allow
// the 5.
test('an instance’s own launch options win, field by field, unless they are empty', () => {
  const instance = { jvmArgs: [' ', 5], envVars: 'A=1', wrapperCommand: ' ' };
  const defaultOptions = { jvmArgs: [' -Da '], envVars: 'B=1', wrapperCommand: ' w ' };
  const options = effectiveLaunchOptions(instance as unknown as InstanceRecord, { defaultOptions });
  expect(options).toEqual({ jvmArgs: ['-Da'], envVars: 'A=1', wrapperCommand: ' w ' });
});

// With no `jvmArgs` in the result, the builder goes on to the version's suggestions or the usual
// G1 options. The loose "4G" counts as part of `-Xmx`.
test('general Java options that only set heap sizes don’t replace the usual ones', () => {
  const settings = { defaultOptions: { jvmArgs: ['-Xmx', '4G', '-Xms1G'] } };
  expect(effectiveLaunchOptions({} as InstanceRecord, settings)).toEqual({});
});
