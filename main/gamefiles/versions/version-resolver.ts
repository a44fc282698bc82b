/*
 * Turns a version's description into one that can be launched. The resolver first merges the
 * description with all its ancestors, then settles the architecture and the Java version, since
 * the library patches are judged by both. Only then are the libraries patched and the missing
 * fields filled in. What the host is, where patches come from and whether they are wanted is
 * handed in, so the resolver itself keeps no state between calls.
 */
import { detectGameTypeFromLibraries } from '../../../bridge/game-types.ts';
import type {
  JarModFile,
  JarMods,
  JavaVersionReference,
  LibraryEntry,
  ResolvedVersion,
  VersionJson,
} from '../../../bridge/records/version-json.ts';
import { service } from '../../base/service.ts';
import { appSettings } from '../../core/settings.ts';
import {
  patchLibraryList,
  type GameJava,
  type LibraryPatchSet,
} from '../libraries/library-patches.ts';
import { getLibraryPatchStore } from '../libraries/patch-store.ts';
import { hostPlatform, runsIntelPrograms, type Platform } from '../libraries/platform.ts';
import { lacksNatives } from '../libraries/resolve-libraries.ts';
import { VersionManagerError } from '../version-manager-error.ts';
import { withOwnPlaces } from './brought-versions.ts';
import { argumentLists } from './legacy-arguments.ts';
import { mergeVersions } from './merge-versions.ts';
import type { VersionCache } from './version-cache.ts';

/** Used for versions that name no Java version. */
export const DEFAULT_JAVA_VERSION: Readonly<JavaVersionReference> = {
  component: 'jre-legacy',
  majorVersion: 8,
};

/** The Java version that mods for Babric need. The game itself asks for an older one. */
const BABRIC_JAVA_VERSION: Readonly<JavaVersionReference> = {
  component: 'java-runtime-gamma',
  majorVersion: 17,
};

/**
 * The host is fixed, but the two functions are asked again while resolving, so a changed setting
 * counts from the next call on.
 */
export interface ResolverOptions {
  host: Platform;
  getPatches: () => Promise<LibraryPatchSet>;
  /** Whether the player wants the libraries as the game lists them. */
  arePatchesDisabled: () => boolean;
}

/** Merges a version's description with all that it extends, so that the version can be launched. */
export class VersionResolver {
  readonly #options: ResolverOptions;

  constructor(options: ResolverOptions) {
    this.#options = options;
  }

  /** `gameArch`: the architecture of the player's own Java, if he has chosen one on a Mac. */
  async resolve(
    version: VersionJson,
    cache: VersionCache,
    options: { gameArch?: string | undefined } = {},
  ): Promise<ResolvedVersion> {
    // The set of ids seen belongs to this one call. If it were shared, resolving the same version
    // twice would look like a circle.
    const merged = await mergeWithParents(version, cache, new Set());
    const listed = merged.libraries ?? [];
    const { host } = this.#options;
    const game = { gameArch: options.gameArch ?? host.arch, ...javaVersionsOf(merged) };
    const libraries = await this.#patch(listed, game);
    // Natives are checked after patching, since a patch may have supplied them. An architecture
    // that was asked for is kept even if natives are lacking.
    if (!options.gameArch && runsIntelPrograms(host) && lacksNatives(libraries, host)) {
      // Goes back to the libraries as listed, because the patches were chosen for the other
      // architecture. `gameArch` must come last, or the spread of `game` would overwrite it.
      return { ...toResolved({ ...merged, libraries: listed }), ...game, gameArch: 'x64' };
    }
    return { ...toResolved({ ...merged, libraries }), ...game };
  }

  /** Old versions have no libraries for the processors of newer Macs. */
  async #patch(libraries: LibraryEntry[], game: GameJava): Promise<LibraryEntry[]> {
    const { host, getPatches, arePatchesDisabled } = this.#options;
    // Patches are fetched only past this check, so other systems and versions without libraries
    // cause no loading.
    const isNeeded = host.os === 'osx' && game.gameArch === 'arm64' && libraries.length > 0;
    if (!isNeeded || arePatchesDisabled()) return libraries;
    return patchLibraryList(libraries, await getPatches(), host, game);
  }
}

export const getVersionResolver = service(
  () =>
    new VersionResolver({
      host: hostPlatform(),
      // The store is looked up when patches are first needed, not when the resolver is made.
      getPatches: () => getLibraryPatchStore().getPatches(),
      arePatchesDisabled: () => appSettings.disableLibraryPatches,
    }),
);

/** Returns a custom client's jar mods as objects. Those without a URL must already be on disk. */
export function normalizeJarModFiles({ files }: JarMods): JarModFile[] {
  // A plain "a.jar" becomes { file: 'a.jar' }; entries that are objects already are passed on as
  // they are.
  return files.map((file) => (typeof file === 'string' ? { file } : file));
}

async function mergeWithParents(
  version: VersionJson,
  cache: VersionCache,
  seen: Set<string>,
): Promise<VersionJson> {
  const { id, inheritsFrom } = version;
  const child = withOwnPlaces(version);
  if (seen.has(id)) {
    throw new VersionManagerError('CIRCULAR_DEPENDENCY', `Circular dependency detected: ${id}`);
  }
  // The id is noted before the parent is sought. If a extends b and b extends a, the third step
  // meets a again and throws instead of recursing forever.
  seen.add(id);
  if (!inheritsFrom) return child;
  const parent = await findParent(inheritsFrom, version, cache);
  // The parent is merged with its own ancestors first, so the description nearest to the requested
  // version has the last word.
  return mergeVersions(await mergeWithParents(parent, cache, seen), child);
}

async function findParent(
  id: string,
  { broughtBy }: VersionJson,
  cache: VersionCache,
): Promise<VersionJson> {
  // The stored description is read first: if there is one, no version list has to be fetched.
  const stored = await cache.readStoredVersion(id);
  // A stored description that was brought by something counts only for a child with the same
  // `broughtBy`. For others the search goes on in the list of game versions.
  if (stored && (!stored.broughtBy || stored.broughtBy === broughtBy)) return stored;
  const source = await cache.findGameVersion(id);
  if (!source) {
    throw new VersionManagerError('VERSION_NOT_FOUND', `Parent version not found: ${id}`);
  }
  return cache.getVersionJson(source);
}

function javaVersionsOf({
  javaVersion,
  libraries = [],
}: VersionJson): Pick<ResolvedVersion, 'javaVersion' | 'gameJavaVersion'> {
  const asked = javaVersion ?? DEFAULT_JAVA_VERSION;
  const isBabric = detectGameTypeFromLibraries(libraries.map(({ name }) => name)) === 'babric';
  // A Babric version that asks for 8 gets 17, and the 8 is kept as `gameJavaVersion`. One that
  // asks for 21 keeps 21 and has no second entry.
  const isTooOld = isBabric && asked.majorVersion < BABRIC_JAVA_VERSION.majorVersion;
  return isTooOld
    ? { javaVersion: BABRIC_JAVA_VERSION, gameJavaVersion: asked }
    : { javaVersion: asked };
}

/**
 * The return type leaves out the architecture and the Java versions, which `resolve` adds from
 * `game`.
 */
function toResolved(version: VersionJson): Omit<ResolvedVersion, keyof GameJava> {
  const { id, assetIndex, mainClass, downloads = {}, libraries = [], jarMods } = version;
  if (!assetIndex) throw invalid(`Version ${id} has no asset index`);
  // The description comes from JSON, so the type is checked at run time too. A main class of mere
  // blanks is refused, and the raw value is quoted to make it visible.
  if (typeof mainClass !== 'string' || mainClass.trim() === '') {
    throw invalid(`Version ${id} has no main class (raw: ${JSON.stringify(mainClass)})`);
  }
  const { game = [], jvm = [], 'default-user-jvm': defaultUserJvm = [] } = argumentLists(version);
  // A game type found in the libraries wins over jar mods. Optional parts are spread in only if
  // they exist, so the result has no keys with undefined values.
  return {
    id,
    type: version.type ?? 'release',
    gameType:
      detectGameTypeFromLibraries(libraries.map((library) => library.name)) ??
      (jarMods ? 'custom' : 'vanilla'),
    mainClass,
    arguments: { game, jvm, defaultUserJvm },
    libraries,
    jar: version.jar ?? id,
    assets: version.assets ?? assetIndex.id,
    assetIndex,
    ...(downloads.client && { clientDownload: downloads.client }),
    ...(downloads.client_mappings && { clientMappingsDownload: downloads.client_mappings }),
    ...(version.logging && { logging: version.logging }),
    ...(version.data && { data: version.data }),
    ...(version.processors && { processors: version.processors }),
    ...(jarMods && { jarMods }),
  };
}

/**
 * Returns the error rather than throwing it: the `throw` at the call tells TypeScript that the
 * value is present afterwards.
 */
function invalid(message: string): VersionManagerError {
  return new VersionManagerError('INVALID_VERSION_JSON', message);
}
