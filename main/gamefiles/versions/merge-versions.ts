import type { LibraryEntry, VersionJson } from '../../../bridge/records/version-json.ts';
import { mavenClassifier, mavenGroupArtifact } from '../libraries/maven.ts';
import { argumentLists } from './legacy-arguments.ts';

/** A child's library on the left replaces its parent's on the right: both hold the same classes. */
const CLASSPATH_ALIASES: Readonly<Record<string, string>> = {
  'org.ow2.asm:asm': 'org.ow2.asm:asm-all',
};

/** The fields that a version takes from its parent if it doesn't have them itself. */
const INHERITED = [
  'type',
  'time',
  'releaseTime',
  'mainClass',
  'assets',
  'assetIndex',
  'javaVersion',
  'logging',
  'data',
  'processors',
] as const satisfies (keyof VersionJson)[];

/** Merges a version with its parent, which must already be merged with its own parent. */
export function mergeVersions(parent: VersionJson, child: VersionJson): VersionJson {
  const merged: VersionJson = {
    ...definedFields(parent),
    ...definedFields(child),
    id: child.id,
    jar: child.jar ?? parent.jar ?? parent.id,
    ...mergeArguments(parent, child),
    libraries: mergeLibraries(parent.libraries ?? [], child.libraries ?? []),
  };
  if (parent.downloads || child.downloads) {
    merged.downloads = { ...parent.downloads, ...child.downloads };
  }
  return merged;
}

function definedFields(version: VersionJson): Partial<VersionJson> {
  const fields = INHERITED.map((name) => [name, version[name]] as const);
  return Object.fromEntries(fields.filter(([, value]) => value != null));
}

function mergeArguments(
  parent: VersionJson,
  child: VersionJson,
): Pick<VersionJson, 'arguments' | 'minecraftArguments'> {
  // `minecraftArguments` holds all arguments of the game, so the child's replaces the parent's.
  if (child.minecraftArguments !== undefined) {
    return { minecraftArguments: child.minecraftArguments };
  }
  if (!child.arguments) {
    const { arguments: lists, minecraftArguments } = parent;
    return { ...(lists ? { arguments: lists } : minecraftArguments && { minecraftArguments }) };
  }
  // `arguments` holds only what the child adds to its parent's arguments.
  const inherited = argumentLists(parent);
  const own = child.arguments;
  const joined = (name: keyof typeof own) => [...(inherited[name] ?? []), ...(own[name] ?? [])];
  return {
    arguments: {
      game: joined('game'),
      jvm: joined('jvm'),
      'default-user-jvm': joined('default-user-jvm'),
    },
  };
}

/** The child's copy of a library wins: the parent's stays listed but leaves the class path. */
function mergeLibraries(parent: LibraryEntry[], child: LibraryEntry[]): LibraryEntry[] {
  const onClasspath = child
    .filter((library) => library.includeInClasspath !== false)
    .map(classpathKey);
  const taken = new Set(onClasspath.flatMap((key) => [key, CLASSPATH_ALIASES[key] ?? key]));
  const inherited = parent.map((library) =>
    taken.has(classpathKey(library)) ? { ...library, includeInClasspath: false } : library,
  );
  return [...child, ...inherited];
}

/** Returns the same key for all versions of a jar. A library's natives have keys of their own. */
function classpathKey({ name }: LibraryEntry): string {
  const classifier = mavenClassifier(name);
  return mavenGroupArtifact(name) + (classifier ? `:${classifier}` : '');
}
