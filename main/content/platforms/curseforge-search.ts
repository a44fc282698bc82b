import type { SearchQuery, VersionQuery } from '../../../bridge/records/content.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import {
  CURSEFORGE_GAME_ID,
  curseforgeClassIdFor,
  curseforgeLoaderTypeFor,
} from './curseforge-records.ts';

export const MAX_PAGE_SIZE = 50;
/** The most results that the platform returns for one search, even if it finds more. */
export const MAX_RESULTS = 10_000;

const SORT_FIELDS = { relevance: 1, follows: 2, updated: 3, downloads: 6, newest: 11 };

/**
 * Whether to include mods that name no loader: before 1.14, nearly all of them were for Forge. The
 * platform leaves them out when it is asked for a loader.
 */
export function wantsUnnamedLoaders({
  type = 'mod',
  gameVersions: [gameVersion] = [],
  loaders = [],
}: VersionQuery & Pick<SearchQuery, 'type'>): boolean {
  const isForForge = loaders.some((loader) => loader.toLowerCase() === 'forge');
  const isForOldGame = !gameVersion || compareVersionStrings(gameVersion, '1.14') < 0;
  return type === 'mod' && isForForge && isForOldGame;
}

export function curseforgeSearchParams(query: SearchQuery): URLSearchParams {
  const { type, gameVersions = [], categories = [], sortBy, offset = 0, limit = 20 } = query;
  const loaders = wantsUnnamedLoaders(query) ? [] : (query.loaders ?? []);
  // `loaderType` is a single loader: Fabric if possible, as Quilt runs Fabric's mods too. The
  // platform ignores it if the list `loaderTypes` is sent as well.
  const loaderType = curseforgeLoaderTypeFor(loaders.includes('fabric') ? ['fabric'] : loaders);
  const loaderTypes = [
    ...new Set(loaders.flatMap((loader) => curseforgeLoaderTypeFor([loader]) ?? [])),
  ];
  const pageSize = Math.min(limit, MAX_PAGE_SIZE);
  return new URLSearchParams({
    gameId: String(CURSEFORGE_GAME_ID),
    ...(type && { classId: String(curseforgeClassIdFor(type)) }),
    ...(query.query && { searchFilter: query.query }),
    ...(gameVersions[0] && { gameVersion: gameVersions[0] }),
    ...(loaderType && { modLoaderType: String(loaderType) }),
    ...(loaderTypes.length > 1 && { modLoaderTypes: JSON.stringify(loaderTypes) }),
    ...(categories.length > 0 && { categoryIds: JSON.stringify(categories.map(Number)) }),
    ...(sortBy && { sortField: String(SORT_FIELDS[sortBy] ?? SORT_FIELDS.relevance) }),
    sortOrder: query.sortOrder === 'asc' ? 'asc' : 'desc',
    index: String(Math.min(offset, MAX_RESULTS - pageSize)),
    pageSize: String(pageSize),
  });
}
