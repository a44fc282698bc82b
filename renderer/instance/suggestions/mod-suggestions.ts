import { isPlatformItem, type PlatformItem } from '../../../bridge/content-platforms.ts';
import type { GameType } from '../../../bridge/game-types.ts';
import type { ContentItem, ContentPlatform } from '../../../bridge/records/content.ts';
import { m } from '../../messages/messages.ts';

/** A mod that an instance seems to lack. */
export interface ModSuggestion {
  id: string;
  projectId: string;
  source: ContentPlatform;
  /** Projects that make this one unnecessary, such as the same mod on another platform. */
  equivalentIds: readonly string[];
  loader: GameType;
  /** In the current language. */
  reason: () => string;
}

interface ApiLibrary {
  id: string;
  /** Most mods for this loader need the library. */
  loader: GameType;
  modrinth: string;
  curseforge?: string;
}

const FABRIC_API: ApiLibrary = {
  id: 'fabric-api',
  loader: 'fabric',
  modrinth: 'P7dR8mSH',
  curseforge: '306612',
};

const API_LIBRARIES: readonly ApiLibrary[] = [
  FABRIC_API,
  { id: 'quilted-fabric-api', loader: 'quilt', modrinth: 'qvIfYCYJ', curseforge: '634179' },
  { id: 'legacy-fabric-api', loader: 'legacy-fabric', modrinth: '9CJED7xi' },
  { id: 'osl', loader: 'ornithe', modrinth: 'EHGtwpJv' },
];

/** Suggests the library that most mods for a loader need, for every loader that has one. */
export function builtinSuggestions(preferredSource: ContentPlatform): ModSuggestion[] {
  return API_LIBRARIES.map((library) => {
    const source = library[preferredSource] ? preferredSource : 'modrinth';
    const projectId = library[source] ?? library.modrinth;
    return {
      id: library.id,
      projectId,
      source,
      equivalentIds: [
        ...equivalentProjectIds(projectId),
        // Quilt's library does the same as Fabric's, and the two don't work together.
        ...(library.loader === 'quilt' ? idsOf(FABRIC_API) : []),
      ],
      loader: library.loader,
      reason: m.mod_suggestions_reason_required_api,
    };
  });
}

/** What installed content needs and the instance doesn't have. */
export function dependencySuggestions(
  installed: readonly ContentItem[],
  loader: GameType,
): ModSuggestion[] {
  const present = new Set(installed.map(({ projectId }) => projectId));
  // With Quilt, its own library takes the place of Fabric's.
  if (loader === 'quilt') idsOf(FABRIC_API).forEach((id) => present.add(id));

  const parents = new Map<string, PlatformItem[]>();
  for (const item of installed) {
    if (!isPlatformItem(item)) continue;
    for (const { projectId, type, installed: isInstalled } of item.dependencies) {
      if (type !== 'required' || isInstalled) continue;
      if ([projectId, ...equivalentProjectIds(projectId)].some((id) => present.has(id))) continue;
      parents.set(projectId, [...(parents.get(projectId) ?? []), item]);
    }
  }
  return [...parents].map(([projectId, [first, ...others]]) => ({
    id: `dep:${projectId}`,
    projectId,
    source: first!.source,
    equivalentIds: equivalentProjectIds(projectId),
    loader,
    reason: () =>
      others.length === 0
        ? m.mod_suggestions_reason_dependency_by({ name: first!.name })
        : m.mod_suggestions_reason_dependency_by_multi({
            name: first!.name,
            count: others.length,
          }),
  }));
}

/** The suggestions for an instance with this loader, each mod once. */
export function applicableSuggestions(
  suggestions: readonly ModSuggestion[],
  {
    loader,
    installedIds,
    dismissed,
  }: {
    loader: GameType;
    installedIds: ReadonlySet<string>;
    dismissed: ReadonlySet<string>;
  },
): ModSuggestion[] {
  const taken = new Set<string>();
  return suggestions.filter((suggestion) => {
    const ids = [suggestion.projectId, ...suggestion.equivalentIds];
    if (suggestion.loader !== loader || dismissed.has(suggestion.id)) return false;
    if (ids.some((id) => installedIds.has(id)) || taken.has(suggestion.projectId)) return false;
    ids.forEach((id) => taken.add(id));
    return true;
  });
}

function equivalentProjectIds(projectId: string): string[] {
  const library = API_LIBRARIES.find((each) => idsOf(each).includes(projectId));
  return library ? idsOf(library).filter((id) => id !== projectId) : [];
}

function idsOf({ modrinth, curseforge }: ApiLibrary): string[] {
  return curseforge ? [modrinth, curseforge] : [modrinth];
}
