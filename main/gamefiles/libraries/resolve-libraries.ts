import type { LibraryEntry, RemoteFile } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { overHttps } from '../../base/network/hosts.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { joinRepositoryUrl, mavenClassifier, mavenGroupArtifact, mavenToPath } from './maven.ts';
import type { Platform } from './platform.ts';
import { rulesAllow } from './rules.ts';

const log = createLogger('Version/Library');

export interface ResolvedLibrary {
  /** A Maven coordinate. */
  name: string;
  /** Relative to the libraries folder. It may contain `../`, so join it with `safeJoinInside`. */
  path: string;
  /** Absent when the version doesn't say what hash the file must have. */
  artifact?: RemoteFile;
  url: string;
  /** True if the library comes from a pack or another launcher: `url` may be a guess then. */
  isBrought?: boolean;
}

/** An archive of native libraries, to be unpacked before the game starts. */
export interface ResolvedNative {
  name: string;
  /** Relative to the libraries folder. It may contain `../`, so join it with `safeJoinInside`. */
  path: string;
  /** Its hash may be empty and its size 0. */
  artifact: RemoteFile;
  isBrought?: boolean;
  extractRules?: { exclude?: string[] };
}

export interface ResolveOptions {
  /** Leaves out what must not be on the class path. True by default. */
  forClasspath?: boolean;
  skipNonDownloadable?: boolean;
}

/** The jars that a version needs on a platform. */
export function resolveLibraries(
  libraries: readonly LibraryEntry[],
  platform: Platform,
  { forClasspath = true, skipNonDownloadable = false }: ResolveOptions = {},
): ResolvedLibrary[] {
  const kept = libraries.filter(
    (library) =>
      !library.natives &&
      rulesAllow(library.rules, platform) &&
      (!forClasspath || library.includeInClasspath !== false) &&
      (!skipNonDownloadable || isDownloadable(library)),
  );
  const foreign = foreignArchNativeJars(kept, platform.arch);
  const resolved = kept.filter((library) => !foreign.has(library)).map(resolveLibrary);
  for (const { name } of foreign) {
    log.debug(`Skipping ${name}: native jar for another arch than ${platform.arch}`);
  }
  log.debug(`Resolved ${resolved.length} libraries`);
  return resolved;
}

/** The archives of native libraries that a version needs on a platform. */
export function resolveNatives(
  libraries: readonly LibraryEntry[],
  platform: Platform,
): ResolvedNative[] {
  const resolved = new Map<string, ResolvedNative>();
  for (const library of libraries) {
    if (!library.natives) continue;
    const { name } = library;
    const key = mavenGroupArtifact(name);
    const template = library.natives[platform.os];
    const classifier = template?.replace('${arch}', platform.arch === 'x86' ? '32' : '64');

    const skip = (reason: string) => log.debug(`Skipping native ${name}: ${reason}`);
    if (!rulesAllow(library.rules, platform)) skip("rules don't match");
    else if (resolved.has(key)) skip(`${key} already resolved from an earlier entry`);
    else if (!classifier) skip(`no classifier for ${platform.os}`);
    else {
      const native = resolveNative(library, classifier);
      if (native) {
        resolved.set(key, native);
        log.debug(`Found native: ${name} (${classifier})`);
      } else skip(`no artifact for classifier ${classifier}`);
    }
  }
  log.debug(`Resolved ${resolved.size} natives for ${platform.os}-${platform.arch}`);
  return [...resolved.values()];
}

/** Whether LWJGL, without which no game starts, is built for other processors only. */
export function lacksNatives(libraries: readonly LibraryEntry[], platform: Platform): boolean {
  const built = libraries
    .filter(({ name, rules }) => {
      return WINDOW_LIBRARIES.includes(mavenGroupArtifact(name)) && rulesAllow(rules, platform);
    })
    .map(({ name, natives }) => {
      return nativeClassifierArch(natives ? natives[platform.os] : mavenClassifier(name));
    })
    .filter((arch) => arch !== undefined);
  return built.length > 0 && !built.includes(platform.arch);
}

/** The class path of the game, its own jar at the end. */
export function getClasspath(
  libraries: readonly ResolvedLibrary[],
  librariesDir: string,
  clientJar: string,
): string[] {
  const jars = libraries.map((library) => safeJoinInside(librariesDir, library.path));
  return [...new Set(jars), clientJar];
}

function isDownloadable(library: LibraryEntry): boolean {
  return library.downloadable !== false && library.downloads?.artifact?.url !== '';
}

function resolveLibrary(library: LibraryEntry): ResolvedLibrary {
  const { name, downloads, url: repository = endpointTable.MINECRAFT_LIBRARIES_URL } = library;
  const artifact = downloads?.artifact;
  const pathThere = artifact?.path ?? mavenToPath(name);
  const url = currentAddress(artifact?.url || joinRepositoryUrl(repository, pathThere));
  const path = placeOf(library, pathThere);
  // Leaves out `artifact` if it has no hash: the download then asks the repository for the hash.
  return { name, path, url, ...(artifact?.sha1 && { artifact }), ...whetherBrought(library) };
}

function resolveNative(library: LibraryEntry, classifier: string): ResolvedNative | undefined {
  const { name, downloads, extract, url: repository } = library;
  const path = mavenToPath(name, classifier);
  const artifact =
    downloads?.classifiers?.[classifier] ??
    (repository && { path, url: joinRepositoryUrl(repository, path), sha1: '', size: 0 });
  if (!artifact) return undefined;
  return {
    name,
    path: placeOf(library, artifact.path ?? path),
    artifact: { ...artifact, url: currentAddress(artifact.url) },
    ...whetherBrought(library),
    ...(extract && { extractRules: extract }),
  };
}

/** Old installers and packs name Forge's old repository, whose files can't be downloaded now. */
function currentAddress(address: string): string {
  return overHttps(address).replace(
    'https://files.minecraftforge.net/maven/',
    'https://maven.minecraftforge.net/',
  );
}

function whetherBrought({ folder }: LibraryEntry): { isBrought?: boolean } {
  return folder === undefined ? {} : { isBrought: true };
}

/** Where a file of the library lies below the libraries folder. */
export function placeOf({ folder }: LibraryEntry, path: string): string {
  return folder === undefined ? path : `${folder}/${path}`;
}

/**
 * Returns the native jars to leave out. Newer versions list one for each architecture, but their
 * rules check only the system. Each library keeps the jar for `arch`, or else the x64 one.
 */
function foreignArchNativeJars(
  libraries: readonly LibraryEntry[],
  arch: string,
): Set<LibraryEntry> {
  const jars = libraries.flatMap((library) => {
    const jarArch = nativeClassifierArch(mavenClassifier(library.name));
    return jarArch ? [{ library, jarArch }] : [];
  });
  const foreign = new Set<LibraryEntry>();
  const groups = Map.groupBy(jars, ({ library }) => mavenGroupArtifact(library.name));
  for (const group of groups.values()) {
    const keeper =
      group.find((jar) => jar.jarArch === arch) ?? group.find((jar) => jar.jarArch === 'x64');
    if (!keeper) continue;
    for (const jar of group) if (jar !== keeper) foreign.add(jar.library);
  }
  return foreign;
}

const WINDOW_LIBRARIES = ['org.lwjgl:lwjgl', 'org.lwjgl.lwjgl:lwjgl-platform'];

const NATIVE_JAR = /^natives-(?:windows|macos|osx|linux)(?:-(x86|x64|arm64|arm32|arm))?$/;

/** The architecture of a jar of natives, by its classifier; none for other jars. */
function nativeClassifierArch(classifier = ''): string | undefined {
  const match = NATIVE_JAR.exec(classifier);
  return match ? (match[1] ?? 'x64') : undefined;
}
