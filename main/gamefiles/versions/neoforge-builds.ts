import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { fetchText } from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { withoutGameVersion, type LoaderBuild } from './loader-build.ts';

const log = createLogger('Version/NeoForge');

/** NeoForge's first builds are for this game version only, and are published as "forge". */
const FIRST_GAME_VERSION = '1.20.1';

/** Builds whose installers don't work. */
const BROKEN: ReadonlySet<string> = new Set(['1.20.1-47.1.7', '47.1.82']);

/** The ending "-alpha.2+snapshot-1" means an alpha of the loader for a snapshot of the game. */
const VERSION = /^(\d+(?:\.\d+)*)(?:-[a-z]+(?:\.\d+)?(?:\+((?:snapshot|pre|rc)-\d+))?)?$/;

type Artifact = 'forge' | 'neoforge';
const ARTIFACTS: readonly Artifact[] = ['forge', 'neoforge'];

/** All builds, newest first. Fails if some can't be fetched: callers then use a stored list. */
export async function listAllNeoForgeVersions(): Promise<LoaderBuild[]> {
  try {
    return (await Promise.all(ARTIFACTS.map(fetchBuilds))).flat().toReversed();
  } catch (error) {
    log.error('Failed to list all NeoForge versions:', errorMessage(error));
    throw error;
  }
}

/**
 * The game version of a NeoForge version: "20.4.80-beta" is for 1.20.4, "26.1.0.3" for 26.1, and
 * "26.1.0.0-alpha.2+snapshot-1" for 26.1-snapshot-1.
 */
export function neoForgeGameVersion(version: string): string {
  const [, numbers, snapshot] = VERSION.exec(version) ?? [];
  if (numbers === undefined) throw new Error(`Invalid NeoForge version: ${version}`);
  const release = releaseOf(version, numbers.split('.'));
  return snapshot === undefined ? release : `${release}-${snapshot}`;
}

function releaseOf(version: string, [first, second, third]: string[]): string {
  if (Number(first) < 26) {
    if (second === undefined) {
      throw new Error(`NeoForge version missing minor component: ${version}`);
    }
    return second === '0' ? `1.${first}` : `1.${first}.${second}`;
  }
  if (second === undefined || third === undefined) {
    throw new Error(`NeoForge version missing hotfix component: ${version}`);
  }
  return third === '0' ? `${first}.${second}` : `${first}.${second}.${third}`;
}

/** Finds a build that isn't in the repository's list. On some days, the list lacks most builds. */
export async function findUnlistedNeoForge(
  mcVersion: string,
  loaderVersion: string,
): Promise<LoaderBuild | undefined> {
  // The loader version may be any text from a pack, and becomes part of an address.
  if (!VERSION.test(loaderVersion)) return undefined;
  const build =
    mcVersion === FIRST_GAME_VERSION
      ? buildOf('forge', `${mcVersion}-${loaderVersion}`)
      : buildOf('neoforge', loaderVersion);
  if (build?.mcVersion !== mcVersion) return undefined;
  return fetchText(`${build.installerUrl}.sha1`).then(
    () => build,
    // Only a 404 means that there is no such build. Offline, a stored installer may be used.
    (error: unknown) => (isNotFound(error) ? undefined : build),
  );
}

/** Oldest first. */
async function fetchBuilds(artifact: Artifact): Promise<LoaderBuild[]> {
  const address = `${folderOf(artifact)}/maven-metadata.xml`;
  const document = await fetchText(address).catch((error: unknown) => {
    // If the repository drops the old "forge" builds one day, the others must stay available.
    if (artifact === 'forge' && isNotFound(error)) return '';
    throw error;
  });
  return versionsIn(document).flatMap((raw) => buildOf(artifact, raw) ?? []);
}

function isNotFound(error: unknown): boolean {
  return error instanceof FetchError && error.status === 404;
}

/** Undefined for a build that can't be installed. */
function buildOf(artifact: Artifact, raw: string): LoaderBuild | undefined {
  const mcVersion = BROKEN.has(raw) ? undefined : gameVersionOf(artifact, raw);
  if (mcVersion === undefined) return undefined;
  const loaderVersion = withoutGameVersion(raw, mcVersion);
  return {
    raw,
    loaderVersion,
    mcVersion,
    stable: !loaderVersion.includes('-'),
    installerUrl: `${folderOf(artifact)}/${raw}/${artifact}-${raw}-installer.jar`,
    loader: 'neoforge',
  };
}

function folderOf(artifact: Artifact): string {
  return `${endpointTable.NEOFORGE_MAVEN_BASE}/${artifact}`;
}

function gameVersionOf(artifact: Artifact, raw: string): string | undefined {
  if (artifact === 'forge') return FIRST_GAME_VERSION;
  try {
    return neoForgeGameVersion(raw);
  } catch (error) {
    log.warn(`Skipping unparseable version ${raw}:`, errorMessage(error));
    return undefined;
  }
}

/** The versions that a Maven repository lists in its metadata. */
function versionsIn(document: string): string[] {
  const list = /<versions>(.*?)<\/versions>/s.exec(document)?.[1] ?? '';
  return [...list.matchAll(/<version>(.*?)<\/version>/gs)].map((match) => match[1]!.trim());
}
