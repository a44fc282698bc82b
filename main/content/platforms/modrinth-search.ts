import type { SearchQuery } from '../../../bridge/records/content.ts';

const MAX_LIMIT = 100;

export function modrinthSearchParams(query: SearchQuery): URLSearchParams {
  const facets = buildModrinthFacets(query);
  return new URLSearchParams({
    ...(query.query && { query: query.query }),
    ...(facets && { facets }),
    ...(query.sortBy && { index: query.sortBy }),
    offset: String(query.offset ?? 0),
    limit: String(Math.min(query.limit ?? 20, MAX_LIMIT)),
  });
}

/** Groups of conditions: one of each group has to hold. Empty when there are none. */
function buildModrinthFacets({
  type,
  gameVersions = [],
  loaders = [],
  categories = [],
}: SearchQuery): string {
  const groups = [
    // The platform lists data packs as mods, with a loader of their own.
    type ? [`project_type:${type}`, ...(type === 'datapack' ? ['categories:datapack'] : [])] : [],
    gameVersions.map((version) => `versions:${version}`),
    loaders.map((loader) => `categories:${loader}`),
    ...categories.map((category) => [`categories:${category}`]),
  ].filter((group) => group.length > 0);
  return groups.length > 0 ? JSON.stringify(groups) : '';
}
