import type { VersionJson } from '../../bridge/records/version-json.ts';
import { StandIn, type StandInAnswer } from './server.ts';

interface Loader {
  /** The path that all of the loader's routes begin with. */
  base: string;
  /** The path below `base` that lists the loader's versions. */
  route: string;
  /**
   * A Maven coordinate without its version, which is appended after a colon. The group also
   * matters: `profileOf` picks Quilt's id and main class if this starts with `org.quiltmc`.
   */
  library: string;
  mappings: string;
  gameVersions: string[];
  /** Newest first; `LOADER_VERSIONS` when absent. */
  loaderVersions?: string[];
  /**
   * Keeps profile ids apart. Ornithe and Legacy Fabric share the library name and game version
   * 1.12.2, so without a suffix both would give `fabric-loader-0.15.3-1.12.2`.
   */
  idSuffix?: string;
  /** How the service says that it has nothing for a game version; an empty list when absent. */
  unknown?: StandInAnswer;
  /** What follows the game version's id in `inheritsFrom`, as in Ornithe's "1.12.2-vanilla". */
  parentSuffix?: string;
}

/**
 * `satisfies` checks the entries but keeps their keys known to the compiler, so `LOADERS.quilt`
 * and `LOADERS.ornithe` can be named below. `addLoader` recognises Quilt by comparing object
 * identity, so it has to be given these objects and not copies.
 */
const LOADERS = {
  fabric: {
    base: '/fabric/v2/versions',
    route: 'loader',
    library: 'net.fabricmc:fabric-loader',
    mappings: 'net.fabricmc:intermediary',
    gameVersions: ['23w51b', '1.20.4', '1.20.1'],
    unknown: { status: 400, body: [] },
  },
  legacyFabric: {
    base: '/legacy-fabric/v2/versions',
    route: 'loader',
    library: 'net.fabricmc:fabric-loader',
    mappings: 'net.legacyfabric:intermediary',
    gameVersions: ['1.12.2'],
  },
  babric: {
    base: '/babric/v2/versions',
    route: 'loader',
    library: 'net.fabricmc:fabric-loader',
    mappings: 'babric:intermediary',
    gameVersions: ['b1.7.3'],
  },
  quilt: {
    base: '/quilt/v3/versions',
    route: 'loader',
    library: 'org.quiltmc:quilt-loader',
    mappings: 'net.fabricmc:intermediary',
    gameVersions: ['1.20.4', '1.20.1'],
    loaderVersions: ['0.16.0-beta.1', '0.15.3', '0.15.2'],
    unknown: { status: 404 },
  },
  ornithe: {
    base: '/ornithe/v3/versions/gen2',
    route: 'fabric-loader',
    library: 'net.fabricmc:fabric-loader',
    mappings: 'net.ornithemc:calamus-intermediary-gen2',
    gameVersions: ['1.12.2'],
    idSuffix: '-ornithe-gen2',
    parentSuffix: '-vanilla',
  },
} satisfies Record<string, Loader>;

/** Newest first. */
const LOADER_VERSIONS = ['0.15.3', '0.15.2', '0.14.25'];

/** The metadata services of Fabric, and of the loaders whose services work the same way. */
export async function startFabricMeta(maven: StandIn, mojang: StandIn): Promise<StandIn> {
  const fabricMeta = await new StandIn('fabric-meta').start();
  for (const loader of Object.values(LOADERS)) addLoader(fabricMeta, loader, maven.url);
  addOrnitheParents(fabricMeta, mojang, maven.url);
  // These addresses stop before `/versions`, which the `base` values in `LOADERS` include. A
  // prefix changed there must be changed here too.
  fabricMeta.endpoints = {
    FABRIC_META_BASE_URL: `${fabricMeta.url}/fabric/v2`,
    LEGACY_FABRIC_META_BASE_URL: `${fabricMeta.url}/legacy-fabric/v2`,
    BABRIC_META_BASE_URL: `${fabricMeta.url}/babric/v2`,
    QUILT_META_BASE_URL: `${fabricMeta.url}/quilt/v3`,
    ORNITHE_META_BASE_URL: `${fabricMeta.url}/ornithe/v3`,
    ORNITHE_MC_VERSIONS_BASE_URL: `${fabricMeta.url}/ornithe/mc-versions`,
  };
  return fabricMeta;
}

function addLoader(service: StandIn, loader: Loader, repository: string): void {
  const { base, route, library, mappings, gameVersions, loaderVersions: names } = loader;
  // Build numbers fall as the list goes on: 0.15.3 gets 100, 0.15.2 gets 99 and 0.14.25 gets 98.
  // Only the first, newest entry is marked stable, so the order of the list matters.
  const loaderVersions = (names ?? LOADER_VERSIONS).map((version, i) => ({
    separator: '.',
    build: 100 - i,
    maven: `${library}:${version}`,
    version,
    // Quilt's service doesn't say which versions are stable.
    ...(loader !== LOADERS.quilt && { stable: i === 0 }),
  }));
  // Two digits and a "w" mark a weekly snapshot: 23w51b is unstable, while 1.20.4 and b1.7.3 count
  // as stable.
  service.get(
    `${base}/game`,
    gameVersions.map((version) => ({ version, stable: !/^\d\dw/.test(version) })),
  );
  service.get(`${base}/${route}`, loaderVersions);
  service.on('GET', `${base}/${route}/:game`, ({ params }) => {
    const game = params.game!;
    // Services differ for an unknown game version: Fabric's entry gives status 400 with an empty
    // list, Quilt's gives 404, and the others just send an empty list.
    if (!gameVersions.includes(game)) return loader.unknown ?? { body: [] };
    const intermediary = { maven: `${mappings}:${game}`, version: game, stable: true };
    // Reversed, Quilt's list starts with 0.15.2 and ends with 0.16.0-beta.1, so a client that
    // takes the first entry for the newest gets the wrong one.
    const builds = loaderVersions.map((version) => ({ loader: version, intermediary }));
    // Quilt's service lists the builds for one game version in no order.
    return { body: loader === LOADERS.quilt ? builds.toReversed() : builds };
  });
  service.on('GET', `${base}/${route}/:game/:version/profile/json`, ({ params }) => {
    const { game, version } = params as { game: string; version: string };
    const isKnown =
      gameVersions.includes(game) && loaderVersions.some((each) => each.version === version);
    // A loader without `unknown` answers 400 here, although its list of builds for the same game
    // version is merely empty.
    if (!isKnown) return { status: loader.unknown?.status ?? 400, body: 'none' };
    return { body: profileOf(loader, game, version, repository) };
  });
}

function profileOf(loader: Loader, game: string, version: string, repository: string): VersionJson {
  const isQuilt = loader.library.startsWith('org.quiltmc');
  const url = `${repository}/`;
  // For Ornithe with loader 0.15.3 the id is `fabric-loader-0.15.3-1.12.2-ornithe-gen2` and the
  // parent is `1.12.2-vanilla`.
  return {
    id: `${isQuilt ? 'quilt' : 'fabric'}-loader-${version}-${game}${loader.idSuffix ?? ''}`,
    inheritsFrom: game + (loader.parentSuffix ?? ''),
    type: 'release',
    time: '2023-12-20T10:00:00+0000',
    releaseTime: '2023-12-20T10:00:00+0000',
    mainClass: isQuilt
      ? 'org.quiltmc.loader.impl.launch.knot.KnotClient'
      : 'net.fabricmc.loader.impl.launch.knot.KnotClient',
    arguments: { game: [], jvm: ['-DFabricMcEmu= net.minecraft.client.main.Main '] },
    libraries: [
      { name: 'org.ow2.asm:asm:9.6', url },
      { name: `${loader.mappings}:${game}`, url },
      { name: `${loader.library}:${version}`, url },
    ],
  };
}

/** Adds Ornithe's own game versions, and its list of newer builds of the game's libraries. */
function addOrnitheParents(service: StandIn, mojang: StandIn, repository: string): void {
  const folder = '/ornithe/mc-versions/gen2';
  const versions = LOADERS.ornithe.gameVersions.map((id) => ({
    id,
    type: 'release',
    time: '2017-09-18T08:39:46+00:00',
    releaseTime: '2017-09-18T08:39:46+00:00',
    url: `${service.url}${folder}/${id}.json`,
  }));
  service.on('GET', `${folder}/:id.json`, async ({ params }) => {
    const answer = await fetch(`${mojang.url}/v1/packages/${params.id}.json`);
    return { status: answer.status, body: await answer.text() };
  });
  // Needs at least one game version in Ornithe's entry; with an empty list, reading `id` would
  // throw during start-up.
  service.get(`${folder}/version_manifest.json`, {
    latest: { release: versions[0]!.id, snapshot: versions[0]!.id },
    versions,
  });
  service.get(`${LOADERS.ornithe.base}/libraries/:game`, [
    { name: 'net.minecraft:launchwrapper:1.13', url: `${repository}/` },
    { name: 'org.apache.logging.log4j:log4j-core:2.22.0', url: `${repository}/` },
  ]);
}
