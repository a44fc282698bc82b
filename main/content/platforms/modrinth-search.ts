import { gameTypesForProjectType } from '../../../bridge/game-types.ts';
import type { SearchQuery } from '../../../bridge/records/content.ts';

const MAX_LIMIT = 100;

/** Without these loaders, a search for mods would also find data packs and server plugins. */
const MOD_LOADERS = [
  ...new Set(gameTypesForProjectType('mod').flatMap(({ contentLoaders }) => contentLoaders)),
];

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
  const wantedLoaders = type === 'mod' && loaders.length === 0 ? MOD_LOADERS : loaders;
  const groups = [
    // Modrinth may give a data pack the type "mod", but always the loader "datapack".
    type ? [`project_type:${type}`, ...(type === 'datapack' ? ['categories:datapack'] : [])] : [],
    gameVersions.map((version) => `versions:${version}`),
    wantedLoaders.map((loader) => `categories:${loader}`),
    ...categories.map((category) => [`categories:${category}`]),
  ].filter((group) => group.length > 0);
  return groups.length > 0 ? JSON.stringify(groups) : '';
}
