import type {
  LibraryEntry,
  RemoteFile,
  ResolvedVersion,
  Rule,
} from '../../../bridge/records/version-json.ts';
import { mavenGroupArtifact, mavenVersion, withMavenVersion } from './maven.ts';
import type { Platform } from './platform.ts';
import { rulesAllow } from './rules.ts';

/** Changes to the libraries of old versions, so that they run on newer machines. */
export interface LibraryPatchSet {
  formatVersion: number;
  /** ISO 8601. */
  updatedAt: string;
  patches: LibraryPatch[];
}

export interface LibraryPatch {
  id: string;
  rules: Rule[];
  /** Only games that run with this major version of Java, or a later one, get the patch. */
  minJava?: number;
  skipIf?: { anyLibrary: LibraryCondition }[];
  libraryOverrides?: { match: LibraryMatch; override: LibraryOverride }[];
  additionalLibraries?: AdditionalLibrary[];
}

export interface LibraryCondition {
  /** A regular expression over the coordinate. */
  nameMatches: string;
  hasNativeClassifier?: string;
}

export interface LibraryMatch {
  /** Group and artifact. */
  name: string;
  /** A regular expression over the library's version. */
  versionMatches?: string;
}

export interface LibraryOverride {
  version?: string;
  /** Replaces the library's main jar, if it has one. */
  artifact?: RemoteFile;
  /** `natives` and `classifiers` are merged into those of the library; null removes them. */
  natives?: Record<string, string> | null;
  classifiers?: Record<string, RemoteFile> | null;
}

/** `onlyIfPresent` and `onlyIfMissing` hold the group and artifact of another library. */
export interface AdditionalLibrary {
  onlyIfPresent?: string;
  onlyIfMissing?: string;
  library: LibraryEntry;
}

export type GameJava = Pick<ResolvedVersion, 'gameArch' | 'javaVersion'>;

/** Returns a copy of the list, changed by all patches that apply to the game. */
export function patchLibraryList(
  libraries: readonly LibraryEntry[],
  { patches }: LibraryPatchSet,
  host: Platform,
  { gameArch, javaVersion }: GameJava,
): LibraryEntry[] {
  const platform = { ...host, arch: gameArch };
  let patched = [...libraries];
  for (const patch of patches) {
    if (!rulesAllow(patch.rules, platform)) continue;
    if (patch.minJava !== undefined && javaVersion.majorVersion < patch.minJava) continue;
    if (patch.skipIf?.some(({ anyLibrary }) => holdsForAny(anyLibrary, patched))) continue;
    patched = applyPatch(patched, patch);
  }
  return patched;
}

function holdsForAny(condition: LibraryCondition, libraries: LibraryEntry[]): boolean {
  const expression = new RegExp(condition.nameMatches);
  const { hasNativeClassifier: classifier } = condition;
  return libraries.some(
    (library) =>
      expression.test(library.name) &&
      (classifier === undefined || hasNativeClassifier(library, classifier)),
  );
}

function hasNativeClassifier(library: LibraryEntry, classifier: string): boolean {
  return (
    Object.hasOwn(library.downloads?.classifiers ?? {}, classifier) ||
    Object.values(library.natives ?? {}).includes(classifier) ||
    library.name.endsWith(`:${classifier}`)
  );
}

function applyPatch(
  libraries: LibraryEntry[],
  { libraryOverrides = [], additionalLibraries = [] }: LibraryPatch,
): LibraryEntry[] {
  const result = libraries.map((library) => {
    const found = libraryOverrides.find(({ match }) => fits(match, library));
    return found ? overrideLibrary(library, found.override) : library;
  });
  const has = (key: string) => result.some(({ name }) => mavenGroupArtifact(name) === key);
  // A condition also sees the libraries that this loop has already added.
  for (const { onlyIfPresent, onlyIfMissing, library } of additionalLibraries) {
    if (onlyIfPresent !== undefined && !has(onlyIfPresent)) continue;
    if (onlyIfMissing !== undefined && has(onlyIfMissing)) continue;
    result.push(structuredClone(library));
  }
  return result;
}

function fits({ name, versionMatches }: LibraryMatch, library: LibraryEntry): boolean {
  if (mavenGroupArtifact(library.name) !== name) return false;
  return (
    versionMatches === undefined || new RegExp(versionMatches).test(mavenVersion(library.name))
  );
}

function overrideLibrary(library: LibraryEntry, override: LibraryOverride): LibraryEntry {
  const { name, natives, downloads = {}, ...rest } = library;
  const { artifact, classifiers, ...otherDownloads } = downloads;
  const newArtifact = artifact && (override.artifact ?? artifact);
  const newNatives = overlay(natives, override.natives);
  const newClassifiers = overlay(classifiers, override.classifiers, {
    allowed: Boolean(natives ?? classifiers),
  });
  const newDownloads = {
    ...otherDownloads,
    ...(newArtifact && { artifact: newArtifact }),
    ...(newClassifiers && { classifiers: newClassifiers }),
  };
  return {
    ...rest,
    name: override.version === undefined ? name : withMavenVersion(name, override.version),
    ...(newNatives && { natives: newNatives }),
    ...(Object.keys(newDownloads).length > 0 && { downloads: newDownloads }),
  };
}

/** Changes natives or classifiers. A library without any gets new ones only if `allowed`. */
function overlay<T>(
  own: Record<string, T> | undefined,
  changes: Record<string, T> | null | undefined,
  { allowed = own !== undefined } = {},
): Record<string, T> | undefined {
  if (changes === null) return undefined;
  return changes && allowed ? { ...own, ...changes } : own;
}
