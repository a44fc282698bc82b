/*
 * Fetches Forge's builds and its recommendations and merges them into one list of installable
 * builds, newest first. The fetching is kept apart from `buildForgeBuilds`, which works on plain
 * data and needs no network. Without the build list everything fails, whereas without the
 * recommendations only the `recommended` marks are lost.
 */
import coerce from 'semver/functions/coerce.js';
import compare from 'semver/functions/compare.js';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../../core/endpoints.ts';
import type { LoaderBuild } from './loader-build.ts';

const log = createLogger('Version/Forge');

/** Older builds have no installer. */
const INSTALLERS_SINCE = '7.8.0.684';

/** Builds whose installers don't work. */
const BROKEN: ReadonlySet<string> = new Set([
  '1.12.2-14.23.5.2851',
  '1.6.1-8.9.0.749',
  '1.6.1-8.9.0.751',
  '1.6.4-9.11.1.960',
  '1.6.4-9.11.1.961',
  '1.6.4-9.11.1.963',
  '1.6.4-9.11.1.964',
]);

/** Builds by game version, as "<game version>-<loader version>". */
type ForgeMetadata = Record<string, string[]>;
/**
 * Keys look like "<game version>-recommended"; the value is compared with the loader version
 * alone, without the game version.
 */
type Promotions = Record<string, string>;

/** All builds, newest first. Fails if they can't be fetched: callers then use a stored list. */
export async function listAllForgeVersions(): Promise<LoaderBuild[]> {
  try {
    // The `await` is needed: without it a rejected fetch would leave the `try` block unlogged.
    return await fetchForgeBuilds();
  } catch (error) {
    log.error('Failed to list all Forge versions:', errorMessage(error));
    throw error;
  }
}

/** Newest first. */
export function buildForgeBuilds(metadata: ForgeMetadata, promotions: Promotions): LoaderBuild[] {
  const builds: LoaderBuild[] = [];
  // Both sorts run from oldest to newest, because the finished list is reversed as a whole at the
  // end.
  for (const mcVersion of Object.keys(metadata).sort(compareGameVersions)) {
    const recommended = promotions[`${mcVersion}-recommended`];
    const raws = (metadata[mcVersion] ?? []).toSorted((a, b) =>
      compareVersionStrings(forgeLoaderVersion(a), forgeLoaderVersion(b)),
    );
    for (const raw of raws) {
      const loaderVersion = forgeLoaderVersion(raw);
      if (compareVersionStrings(loaderVersion, INSTALLERS_SINCE) < 0 || BROKEN.has(raw)) continue;
      builds.push({
        raw,
        loaderVersion,
        mcVersion,
        stable: true,
        installerUrl: `${endpointTable.FORGE_MAVEN_BASE}/${raw}/forge-${raw}-installer.jar`,
        loader: 'forge',
        recommended: recommended === loaderVersion,
      });
    }
  }
  return builds.toReversed();
}

/** The second part of "1.7.10-10.13.4.1614-1.7.10". Without a game version the text stays as it is. */
export function forgeLoaderVersion(raw: string): string {
  return raw.split('-')[1] ?? raw;
}

async function fetchForgeBuilds(): Promise<LoaderBuild[]> {
  const base = endpointTable.FORGE_FILES_BASE;
  const [metadata, { promos = {} }] = await Promise.all([
    fetchJson<ForgeMetadata>(`${base}/maven-metadata.json`),
    fetchJson<{ promos?: Promotions }>(`${base}/promotions_slim.json`).catch((error: unknown) => {
      log.warn('Failed to fetch Forge promotions, continuing without:', errorMessage(error));
      return { promos: {} };
    }),
  ]);
  return buildForgeBuilds(metadata, promos);
}

const { compare: compareNaturally } = new Intl.Collator('en', { numeric: true });

function compareGameVersions(a: string, b: string): number {
  // `coerce` fills up short versions, so "1.7" becomes 1.7.0, and drops suffixes, so "1.7.10_pre4"
  // ties with "1.7.10" and the two keep their order from the metadata. It returns null for text
  // without a number; the collator then decides.
  const [left, right] = [coerce(a), coerce(b)];
  return left && right ? compare(left, right) : compareNaturally(a, b);
}
