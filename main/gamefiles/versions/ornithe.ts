/*
 * Adjusts version descriptions that come from Ornithe's addresses. Each transform tells by the
 * address whether it applies, and then returns a description without changing the one it was
 * given. Loader profiles get newer libraries, for which the game version must first be found in
 * the profile; game versions get an id that can't be confused with the original's.
 */
import type { LibraryEntry, VersionJson } from '../../../bridge/records/version-json.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { mavenGroupArtifact } from '../libraries/maven.ts';
import { fabricMetaConfig } from './fabric-meta.ts';

interface TransformContext {
  url: string;
  /** The id that was asked for. */
  versionId?: string | undefined;
}

/** A change that the launcher makes to a version's description after downloading it. */
interface VersionJsonTransform {
  matches(context: TransformContext): boolean;
  apply(
    version: VersionJson,
    context: TransformContext,
    fetchJson: <T>(url: string) => Promise<T>,
  ): Promise<VersionJson> | VersionJson;
}

/** A newer build of a library that old game versions use. */
type LibraryUpgrade = Pick<LibraryEntry, 'name' | 'url'>;

const libraryUpgrades: VersionJsonTransform = {
  matches: ({ url }) =>
    url.startsWith(fabricMetaConfig('ornithe').versionsUrl) && url.endsWith('/profile/json'),
  async apply(version, _context, fetchJson) {
    const gameVersion = ornitheGameVersion(version);
    // Without a game version there is nothing to ask for, so the profile stays as it is.
    if (gameVersion === undefined) return version;
    const { versionsUrl, libraryUpgradesRoute } = fabricMetaConfig('ornithe');
    // If this request fails, the whole transform fails: the profile isn't returned with its old
    // libraries.
    const upgrades = await fetchJson<LibraryUpgrade[]>(
      `${versionsUrl}/${libraryUpgradesRoute}/${encodeURIComponent(gameVersion)}`,
    );
    return { ...version, libraries: upgradeLibraries(version.libraries ?? [], upgrades) };
  },
};

/** Ornithe's changed game versions arrive with the game's own ids: here they get different ones. */
const vanillaId: VersionJsonTransform = {
  matches: ({ url }) => url.startsWith(endpointTable.ORNITHE_MC_VERSIONS_BASE_URL),
  // Without a requested id, "1.12.2" becomes "1.12.2-vanilla", an ending that `PARENT_ENDING`
  // removes again.
  apply: (version, { versionId }) => ({ ...version, id: versionId ?? `${version.id}-vanilla` }),
};

/** In the order in which they are applied. */
export const VERSION_JSON_TRANSFORMS: readonly VersionJsonTransform[] = [
  libraryUpgrades,
  vanillaId,
];

const GAME_VERSION_ARGUMENT = '-Dfabric.gameVersion=';
const PARENT_ENDING = /-(?:gen1|gen2|vanilla|client|server|merged)$/i;

/**
 * The JVM argument comes first; otherwise the parent's id must have a known ending:
 * "1.12.2-vanilla" gives "1.12.2", but a bare "1.12.2" gives undefined.
 */
export function ornitheGameVersion(profile: VersionJson): string | undefined {
  for (const argument of profile.arguments?.jvm ?? []) {
    // Arguments with rules are objects, not strings, and are passed over.
    if (typeof argument === 'string' && argument.startsWith(GAME_VERSION_ARGUMENT)) {
      return argument.slice(GAME_VERSION_ARGUMENT.length);
    }
  }
  const parent = profile.inheritsFrom ?? '';
  return PARENT_ENDING.test(parent) ? parent.replace(PARENT_ENDING, '') : undefined;
}

function upgradeLibraries(libraries: LibraryEntry[], upgrades: LibraryUpgrade[]): LibraryEntry[] {
  // If two upgrades name the same library, the later one counts.
  const byKey = new Map(
    upgrades.map(({ name, url }) => [mavenGroupArtifact(name), { name, ...(url && { url }) }]),
  );
  const used = new Set<string>();
  const upgraded = libraries.map((library) => {
    const key = mavenGroupArtifact(library.name);
    const upgrade = byKey.get(key);
    if (!upgrade) return library;
    used.add(key);
    // The upgrade takes the library's place in the list but none of its other fields.
    return upgrade;
  });
  // Upgrades that replaced nothing are added at the end.
  return [...upgraded, ...[...byKey].filter(([key]) => !used.has(key)).map(([, entry]) => entry)];
}
