/*
 * Holds the fixed categories, game versions and sort orders of the Modrinth search, and turns the
 * text of its facets into predicates. The predicates test finished search hits, not catalogue
 * projects. `#search` needs a match in every outer group, but one matching facet is enough within
 * a group.
 */
import {
  byChange,
  byCreation,
  byDownloads,
  byFollowers,
  type ProjectOrder,
} from './catalogue/catalogue.ts';

const CATEGORIES: Record<string, string[]> = {
  mod: (
    'adventure cursed decoration economy equipment food game-mechanics library magic minigame ' +
    'mobs optimization social storage technology transportation utility worldgen'
  ).split(' '),
  modpack: ['adventure', 'lightweight', 'multiplayer', 'quests', 'technology'],
  resourcepack: ['decoration', 'modded', 'realistic', 'simplistic', 'themed'],
  shader: ['cartoon', 'realistic'],
};

export const GAME_VERSIONS = [
  { version: '23w51b', version_type: 'snapshot', date: '2023-12-18T12:53:32Z', major: false },
  { version: '1.20.4', version_type: 'release', date: '2023-12-07T12:56:20Z', major: false },
  { version: '1.20.1', version_type: 'release', date: '2023-06-12T13:25:51Z', major: false },
  { version: '1.12.2', version_type: 'release', date: '2017-09-18T08:39:46Z', major: true },
  { version: 'b1.7.3', version_type: 'beta', date: '2011-07-07T22:00:00Z', major: false },
];

export const SEARCH_ORDERS: Record<string, ProjectOrder> = {
  // Treats all projects as equal, so the stable sort keeps them in catalogue order.
  relevance: () => 0,
  downloads: byDownloads,
  follows: byFollowers,
  newest: byCreation,
  updated: byChange,
};

type Facet = (hit: { project_type: string; categories: string[]; versions: string[] }) => boolean;

/** Returns undefined if the search doesn't know a facet. Without facets, every project matches. */
export function parseFacets(text: string | null): Facet[][] | undefined {
  const groups = JSON.parse(text ?? '[]') as string[][];
  const facets = groups.map((group) => group.map(toFacet));
  // A single unknown facet makes the whole result undefined, which `#search` answers with status
  // 400.
  return facets.flat().includes(undefined) ? undefined : (facets as Facet[][]);
}

function toFacet(text: string): Facet | undefined {
  // Both `categories:fabric` and `categories=fabric` give the name `categories` and the value
  // `fabric`. Text without a separator leaves `name` undefined and ends as an unknown facet.
  const [, name, value = ''] = /^(\w+)[:=](.*)$/.exec(text) ?? [];
  if (name === 'project_type') return (hit) => hit.project_type === value;
  if (name === 'categories') return (hit) => hit.categories.includes(value);
  return name === 'versions' ? (hit) => hit.versions.includes(value) : undefined;
}

export function categoryTags(): object[] {
  return Object.entries(CATEGORIES).flatMap(([project_type, names]) => [
    ...names.map((name) => ({ icon: '', name, project_type, header: 'categories' })),
    ...(project_type === 'resourcepack'
      ? [{ icon: '', name: '16x', project_type, header: 'resolutions' }]
      : []),
  ]);
}
