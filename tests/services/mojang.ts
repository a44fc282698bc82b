/*
 * Builds a small but complete copy of the game's download service on a local server. startMojang
 * starts the server, then describes each version in turn. Describing a version also serves the
 * files its JSON names, so the addresses and hashes come from the very bytes that are served. The
 * version's own JSON is published after that, and the manifest, which needs the hash of every
 * version's JSON, comes last. The routes and endpoints all live in the one StandIn that is passed
 * along.
 */
import type {
  ArgumentEntry,
  LibraryEntry,
  Rule,
  VersionJson,
} from '../../bridge/records/version-json.ts';
import type { VersionEntry, VersionManifest } from '../../bridge/records/versions.ts';
import { mavenPath } from '../../main/gamefiles/libraries/maven.ts';
import { answerFile, fileRecord, hashOf, jar, type FileRecord } from './archives.ts';
import { addJavaRuntimes } from './java-runtimes.ts';
import { checkedLibrary, libraryAt } from './maven.ts';
import { REAL_GAME_CLASS, REAL_GAME_FILE } from './real-game.ts';
import { StandIn } from './server.ts';

/** Newest first, as the real list is. */
const VERSIONS = {
  '23w51b': { type: 'snapshot', releaseTime: '2023-12-18T12:53:32+00:00', isModern: true },
  '1.20.4': { type: 'release', releaseTime: '2023-12-07T12:56:20+00:00', isModern: true },
  '1.20.1': { type: 'release', releaseTime: '2023-06-12T13:25:51+00:00', isModern: true },
  '1.12.2': { type: 'release', releaseTime: '2017-09-18T08:39:46+00:00', isModern: false },
  'b1.7.3': { type: 'old_beta', releaseTime: '2011-07-07T22:00:00+00:00', isModern: false },
} as const;

/**
 * Follows the keys of VERSIONS, so a new version needs an entry there first. Object.entries widens
 * the keys to string, which is why startMojang casts them back.
 */
type GameVersion = keyof typeof VERSIONS;

/** What only 1.20.1 has. Its asset index and logging file are named like those of other versions. */
const LATER_ASSETS = { 'minecraft/lang/nds_de.json': '{"menu.quit":"Speel Enn"}' };
/**
 * Served for 1.20.1 under the same file id as the shorter configuration of other versions. A
 * launcher that keeps the file by its id alone would therefore meet a wrong hash when it changes
 * version.
 */
const LATER_LOGGING_CONFIG = '<Configuration status="WARN"/>';

/**
 * Must match the package and class name inside REAL_GAME_CLASS, or Java would not find the class
 * to start.
 */
const MAIN_CLASS = 'net.minecraft.client.main.Main';

/** The arguments that every version of the game takes. */
export const PLAIN_ARGUMENTS =
  '--username ${auth_player_name} --version ${version_name} --gameDir ${game_directory} ' +
  '--assetsDir ${assets_root} --assetIndex ${assets_index_name} --uuid ${auth_uuid} ' +
  '--accessToken ${auth_access_token} --userType ${user_type}';

/**
 * The quotes are plain ones, so `${...}` stays in the text as a placeholder for the launcher to
 * fill in. Splitting at spaces is sound because no flag or placeholder here contains one.
 */
const MODERN_ARGUMENTS: NonNullable<VersionJson['arguments']> = {
  game: [
    ...PLAIN_ARGUMENTS.split(' '),
    whenFeature('is_demo_user', '--demo'),
    whenFeature(
      'has_custom_resolution',
      '--width ${resolution_width} --height ${resolution_height}',
    ),
    whenFeature('has_quick_plays_support', '--quickPlayPath ${quickPlayPath}'),
    whenFeature('is_quick_play_singleplayer', '--quickPlaySingleplayer ${quickPlaySingleplayer}'),
    whenFeature('is_quick_play_multiplayer', '--quickPlayMultiplayer ${quickPlayMultiplayer}'),
  ],
  jvm: [
    { rules: [{ action: 'allow', os: { name: 'osx' } }], value: ['-XstartOnFirstThread'] },
    { rules: [{ action: 'allow', os: { arch: 'x86' } }], value: '-Xss1M' },
    '-Djava.library.path=${natives_directory}',
    '-Dminecraft.launcher.brand=${launcher_name}',
    '-cp',
    '${classpath}',
  ],
};

/**
 * Puts a flag and its values under one rule, so that they come or go together. The text with
 * `--width` and `--height` becomes a list of four arguments, for example.
 */
function whenFeature(feature: string, args: string): ArgumentEntry {
  return { rules: [{ action: 'allow', features: { [feature]: true } }], value: args.split(' ') };
}

/** The game's versions, libraries, assets and Java runtimes. */
export async function startMojang(): Promise<StandIn> {
  // Has to come first: the port is known only once the server listens, and every address below
  // contains it.
  const mojang = await new StandIn('mojang').start();
  const versions: VersionEntry[] = [];
  for (const [id, { type, releaseTime }] of Object.entries(VERSIONS)) {
    const description = await describe(mojang, id as GameVersion);
    // The description already holds the hashes of the version's files, so it can be hashed itself
    // only now.
    const { url, sha1 } = publish(mojang, `/v1/packages/${id}.json`, description);
    versions.push({ id, type, url, sha1, time: releaseTime, releaseTime });
  }
  // Both ids must be keys of VERSIONS, otherwise the manifest would name a latest version that it
  // does not list.
  const manifest: VersionManifest = {
    latest: { release: '1.20.4', snapshot: '23w51b' },
    versions,
  };
  mojang.get('/mc/game/version_manifest_v2.json', manifest);
  // No version here lists this library: the launcher gives it to old versions on newer Macs.
  await library(mojang, 'net.java.dev.jna:jna:5.12.1');
  mojang.endpoints = {
    VANILLA_MANIFEST_URL: `${mojang.url}/mc/game/version_manifest_v2.json`,
    MINECRAFT_LIBRARIES_URL: `${mojang.url}/libraries/`,
    MINECRAFT_RESOURCES_BASE: `${mojang.url}/resources`,
    JAVA_RUNTIME_MANIFEST_URL: mojang.url + addJavaRuntimes(mojang),
  };
  return mojang;
}

/** Serves a file, as JSON unless it is a buffer, and returns its address, hash and size. */
function publish(service: StandIn, path: string, content: unknown): FileRecord {
  // Converts the content once, so that the bytes served are the ones hashed and measured.
  const bytes = Buffer.isBuffer(content) ? content : Buffer.from(JSON.stringify(content));
  service.get(path, bytes);
  return fileRecord(service.url + path, bytes);
}

async function describe(mojang: StandIn, id: GameVersion): Promise<VersionJson> {
  const { type, releaseTime, isModern } = VERSIONS[id];
  // Always passes a buffer on, because publish would put a bare string in JSON quotes. The id in
  // the path keeps the `client.jar` of one version apart from that of another. The cast only
  // satisfies the overloads of Buffer.from.
  const file = (name: string, content: Buffer | string) =>
    publish(mojang, `/v1/objects/${id}/${name}`, Buffer.from(content as string));
  const client = await jar(
    { 'version.json': JSON.stringify({ id, name: id }), [REAL_GAME_FILE]: REAL_GAME_CLASS },
    MAIN_CLASS,
  );
  const loggingConfig = id === '1.20.1' ? LATER_LOGGING_CONFIG : '<Configuration/>';
  // The three modern versions share the id "5" although 1.20.1 has one asset more. Their indexes
  // do not collide on the server, since addAssets puts the version in the address.
  const assets = isModern ? '5' : id === '1.12.2' ? '1.12' : 'pre-1.6';
  // 1.12.2 stands between the two kinds: it has the old argument string and libraries, but the
  // usual main class and a logging file. Only b1.7.3 starts through launchwrapper, which
  // legacyLibraries supplies.
  return {
    id,
    type,
    time: releaseTime,
    releaseTime,
    mainClass: id === 'b1.7.3' ? 'net.minecraft.launchwrapper.Launch' : MAIN_CLASS,
    ...(isModern ? { arguments: MODERN_ARGUMENTS } : { minecraftArguments: PLAIN_ARGUMENTS }),
    libraries: isModern ? await modernLibraries(mojang) : await legacyLibraries(mojang),
    assets,
    assetIndex: addAssets(mojang, id, assets),
    javaVersion: isModern
      ? { component: 'java-runtime-gamma', majorVersion: 17 }
      : { component: 'jre-legacy', majorVersion: 8 },
    downloads: {
      client: file('client.jar', client),
      ...(isModern && {
        client_mappings: file('client.txt', `${MAIN_CLASS} -> a:\n`),
        server_mappings: file('server.txt', 'net.minecraft.server.Main -> b:\n'),
      }),
    },
    ...(id !== 'b1.7.3' && {
      logging: {
        client: {
          argument: '-Dlog4j.configurationFile=${path}',
          file: { id: 'client-1.12.xml', ...file('client-1.12.xml', loggingConfig) },
          type: 'log4j2-xml',
        },
      },
    }),
  };
}

/** Adds a library to the game's repository, and returns its entry for a version's JSON file. */
async function library(mojang: StandIn, coordinate: string, rules?: Rule[]): Promise<LibraryEntry> {
  const entry = await checkedLibrary(`${mojang.url}/libraries`, coordinate);
  const path = mavenPath(coordinate);
  const file = await libraryAt(path);
  // The jar and its `.sha1` neighbour are both answered from the same file.
  for (const name of [path, `${path}.sha1`]) {
    mojang.get(`/libraries/${name}`, answerFile(name, file).body);
  }
  return rules ? { ...entry, rules } : entry;
}

/** Returns the libraries of newer versions, where natives are separate libraries. */
function modernLibraries(mojang: StandIn): Promise<LibraryEntry[]> {
  // The rule looks at the system and not at the processor, so on a Mac both the plain and the
  // arm64 natives pass it.
  const only = (name: string): Rule[] => [{ action: 'allow', os: { name } }];
  return Promise.all([
    library(mojang, 'com.mojang:logging:1.1.1'),
    library(mojang, 'org.ow2.asm:asm:9.3'),
    library(mojang, 'org.lwjgl:lwjgl:3.3.1'),
    library(mojang, 'org.lwjgl:lwjgl:3.3.1:natives-linux', only('linux')),
    library(mojang, 'org.lwjgl:lwjgl:3.3.1:natives-macos', only('osx')),
    library(mojang, 'org.lwjgl:lwjgl:3.3.1:natives-macos-arm64', only('osx')),
    library(mojang, 'org.lwjgl:lwjgl:3.3.1:natives-windows', only('windows')),
  ]);
}

/** Returns old versions' libraries, whose natives are classifiers that the launcher unpacks. */
async function legacyLibraries(mojang: StandIn): Promise<LibraryEntry[]> {
  const platform = 'org.lwjgl.lwjgl:lwjgl-platform:2.9.4-nightly-20150209';
  const natives = {
    linux: 'natives-linux',
    osx: 'natives-osx',
    windows: 'natives-windows',
  };
  // Makes pairs of classifier and artifact for Object.fromEntries below. Calling library for each
  // one also puts its jar in the repository.
  const classifiers = await Promise.all(
    Object.values(natives).map(async (classifier) => [
      classifier,
      (await library(mojang, `${platform}:${classifier}`)).downloads?.artifact,
    ]),
  );
  return [
    await library(mojang, 'net.minecraft:launchwrapper:1.12'),
    await library(mojang, 'org.lwjgl.lwjgl:lwjgl:2.9.4-nightly-20150209'),
    {
      name: platform,
      natives,
      extract: { exclude: ['META-INF/'] },
      downloads: { classifiers: Object.fromEntries(classifiers) },
    },
  ];
}

function addAssets(
  mojang: StandIn,
  version: GameVersion,
  id: string,
): NonNullable<VersionJson['assetIndex']> {
  // Click and echo have equal contents on purpose of the index: two names then lead to one hash
  // and one served object.
  const contents: Record<string, string> = {
    'icons/icon_16x16.png': 'a small icon',
    'minecraft/lang/en_us.json': '{"menu.quit":"Quit Game"}',
    'minecraft/sounds/random/click.ogg': 'click',
    'minecraft/sounds/random/echo.ogg': 'click',
    ...(version === '1.20.1' && LATER_ASSETS),
  };
  const objects = Object.entries(contents).map(([name, text]) => {
    const bytes = Buffer.from(text);
    const hash = hashOf(bytes);
    // Objects are addressed by content: a folder named by the first two digits of the hash, then
    // the whole hash.
    mojang.get(`/resources/${hash.slice(0, 2)}/${hash}`, bytes);
    return [name, { hash, size: bytes.length }] as const;
  });
  const index = {
    ...(id === 'pre-1.6' && { map_to_resources: true }),
    objects: Object.fromEntries(objects),
  };
  // Counts each name, even where two share an object: 12 + 25 + 5 + 5 = 47 bytes, and 72 for
  // 1.20.1 with its extra language file.
  const totalSize = objects.reduce((sum, [, { size }]) => sum + size, 0);
  return { id, totalSize, ...publish(mojang, `/v1/packages/${version}/${id}.json`, index) };
}
