import type {
  ModdedVersionEntry,
  ModdedVersionList,
  VersionManifest,
} from '../../../bridge/records/versions.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { endpointTable, ORNITHE_INTERMEDIARY_GENERATION } from '../../core/endpoints.ts';
import { noVersionSource } from '../version-manager-error.ts';

/** Where a Fabric-like loader publishes its versions, and how their ids are formed. */
export interface FabricMetaConfig {
  versionsUrl: string;
  /** The part of the addresses that names the loader. */
  loaderRoute: string;
  loaderIdPrefix: string;
  idSuffix?: string;
  parentManifest?: ParentManifest;
  /** Where the service lists newer libraries for old game versions. */
  libraryUpgradesRoute?: string;
}

/** A list of game versions that a loader's maker has changed for that loader. */
export interface ParentManifest {
  url: string;
  /** Added to the id of a changed version, to tell it from the id of the game's own version. */
  idSuffix: string;
  cacheName: string;
}

/** How many of the newest loader versions are offered for each game version. */
const OFFERED_LOADERS = 15;

const NO_LOADER: ReadonlySet<number | undefined> = new Set([400, 404]);

const ORNITHE_GENERATION = `gen${ORNITHE_INTERMEDIARY_GENERATION}`;

const CONFIGS: ReadonlyMap<string, () => FabricMetaConfig> = new Map([
  ['fabric', () => serviceAt(endpointTable.FABRIC_META_BASE_URL)],
  ['legacy-fabric', () => serviceAt(endpointTable.LEGACY_FABRIC_META_BASE_URL)],
  ['babric', () => serviceAt(endpointTable.BABRIC_META_BASE_URL)],
  [
    'quilt',
    () => ({ ...serviceAt(endpointTable.QUILT_META_BASE_URL), loaderIdPrefix: 'quilt-loader' }),
  ],
  ['ornithe', ornitheConfig],
]);

/** Fails for a game type that isn't a Fabric-like loader. */
export function fabricMetaConfig(gameType: string): FabricMetaConfig {
  const config = CONFIGS.get(gameType);
  if (!config) throw noVersionSource(gameType);
  return config();
}

/** Returns the configs of loaders whose makers have changed game versions for them. */
export function configsWithParentManifest(): (FabricMetaConfig & {
  parentManifest: ParentManifest;
})[] {
  return [...CONFIGS.values()].flatMap((config) => {
    const { parentManifest, ...rest } = config();
    return parentManifest ? [{ ...rest, parentManifest }] : [];
  });
}

export function fabricMetaProfileUrl(
  gameType: string,
  gameVersion: string,
  loaderVersion: string,
): string {
  return profileUrl(fabricMetaConfig(gameType), gameVersion, loaderVersion);
}

export function fabricMetaVersionId(
  { loaderIdPrefix, idSuffix = '' }: FabricMetaConfig,
  gameVersion: string,
  loaderVersion: string,
): string {
  return `${loaderIdPrefix}-${loaderVersion}-${gameVersion}${idSuffix}`;
}

export async function latestFabricMetaLoader(
  gameType: string,
  gameVersion: string,
): Promise<string | undefined> {
  const config = fabricMetaConfig(gameType);
  const address = `${loaderUrl(config)}/${encodeURIComponent(gameVersion)}`;
  try {
    const builds = await fetchJson<{ loader: { version: string } }[]>(address);
    // Quilt's service lists the builds for one game version in no order.
    const versions = builds
      .map(({ loader }) => loader.version)
      .toSorted((a, b) => compareVersionStrings(b, a));
    return newestBehindBetas(versions) ?? versions[0];
  } catch (error) {
    // With these statuses some services say that they have no loader for this version.
    if (error instanceof FetchError && NO_LOADER.has(error.status)) return undefined;
    throw error;
  }
}

/** If the newest version is a beta, returns the newest one that isn't; otherwise undefined. */
function newestBehindBetas(versions: readonly string[]): string | undefined {
  const newest = versions.find((version) => !version.includes('-'));
  return newest === versions[0] ? undefined : newest;
}

/** Lists every game version with the newest loader versions. Release times are from `parents`. */
export async function listFabricMetaVersions(
  config: FabricMetaConfig,
  parents: VersionManifest,
): Promise<ModdedVersionList> {
  const [games, loaders] = await Promise.all([
    fetchJson<{ version: string; stable: boolean }[]>(`${config.versionsUrl}/game`),
    fetchJson<{ version: string }[]>(loaderUrl(config)),
  ]);
  const recommended = newestBehindBetas(loaders.map(({ version }) => version));
  const offered = loaders.filter(
    ({ version }, index) => index < OFFERED_LOADERS || version === recommended,
  );
  const parentById = new Map(parents.versions.map((parent) => [parent.id, parent]));

  const versions = games.flatMap((game) => {
    const { time = '', releaseTime = '' } = parentById.get(game.version) ?? {};
    return offered.map((loader): ModdedVersionEntry => ({
      id: fabricMetaVersionId(config, game.version, loader.version),
      type: game.stable ? 'release' : 'snapshot',
      url: profileUrl(config, game.version, loader.version),
      time,
      releaseTime,
      minecraft: game.version,
      mcversion: game.version,
      loader: loader.version,
      recommended: loader.version === recommended,
      installMethod: 0,
    }));
  });
  return { supportedVersions: games.map((game) => game.version), versions };
}

function loaderUrl({ versionsUrl, loaderRoute }: FabricMetaConfig): string {
  return `${versionsUrl}/${loaderRoute}`;
}

function profileUrl(config: FabricMetaConfig, gameVersion: string, loaderVersion: string): string {
  const [game, loader] = [gameVersion, loaderVersion].map(encodeURIComponent);
  return `${loaderUrl(config)}/${game}/${loader}/profile/json`;
}

/** Most services differ in nothing but their address. */
function serviceAt(base: string): FabricMetaConfig {
  return {
    versionsUrl: `${base}/versions`,
    loaderRoute: 'loader',
    loaderIdPrefix: 'fabric-loader',
  };
}

function ornitheConfig(): FabricMetaConfig {
  const parents = `${endpointTable.ORNITHE_MC_VERSIONS_BASE_URL}/${ORNITHE_GENERATION}`;
  return {
    versionsUrl: `${endpointTable.ORNITHE_META_BASE_URL}/versions/${ORNITHE_GENERATION}`,
    loaderRoute: 'fabric-loader',
    loaderIdPrefix: 'fabric-loader',
    idSuffix: `-ornithe-${ORNITHE_GENERATION}`,
    parentManifest: {
      url: `${parents}/version_manifest.json`,
      idSuffix: '-vanilla',
      cacheName: 'ornithe-vanilla',
    },
    libraryUpgradesRoute: 'libraries',
  };
}
