import { SvelteMap, SvelteSet } from 'svelte/reactivity';
import { contentLoadersFor, withLoadersInCommon } from '../../../bridge/game-types.ts';
import type { Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import {
  loadDismissedSuggestions,
  saveDismissedSuggestions,
} from '../../base/preferences/storage-keys.ts';
import { CANCELLED, contentStore } from '../../discover/content-store.svelte.ts';
import { getProject, getVersions } from '../../discover/platform-requests.ts';
import { tellInstallFailure } from '../../discover/install/tell-install-failure.ts';
import { installFailureText } from '../../library/downloads/failure-texts.ts';
import { gameVersionOf } from '../../library/instances/instances-store.svelte.ts';
import type { ModSuggestion } from './mod-suggestions.ts';

/** What is installed if the user accepts a suggestion. */
export interface SuggestedMod {
  project: Project;
  version: ProjectVersion;
  /** SHA-1 of the mod's files, to recognise it if it was installed from another platform. */
  hashes: ReadonlySet<string>;
}

/** Looks up suggested mods, once for each loader and game version, and remembers dismissed ones. */
class ModSuggestionsStore {
  readonly dismissed = new SvelteSet(loadDismissedSuggestions());
  readonly #installing = new SvelteSet<string>();
  /** Null: there is nothing to install. */
  readonly #found = new SvelteMap<string, SuggestedMod | null>();
  readonly #lookups = new Set<string>();

  /** Undefined until it was looked up. */
  find(suggestion: ModSuggestion, instance: InstanceRecord): SuggestedMod | null | undefined {
    return this.#found.get(keyOf(suggestion, instance));
  }

  async resolve(suggestion: ModSuggestion, instance: InstanceRecord): Promise<void> {
    const loaders = withLoadersInCommon(
      contentLoadersFor(instance.gameType, { forInstall: true }),
      gameVersionOf(instance),
    );
    const key = keyOf(suggestion, instance);
    if (loaders.length === 0 || this.#found.has(key) || this.#lookups.has(key)) return;
    this.#lookups.add(key);
    const { projectId, source } = suggestion;
    const filter = { gameVersions: [gameVersionOf(instance)], loaders };
    const [project, versions] = await Promise.all([
      getProject(projectId, source),
      getVersions({ id: projectId, source, type: 'mod' }, filter),
    ]);
    this.#lookups.delete(key);
    // A failure isn't kept, so that the mod is looked up again.
    if (project.kind === 'error' || versions.kind === 'error') return;
    const fitting = versions.kind === 'ok' ? versions.value : [];
    const [version] = fitting;
    const hashes = new Set(
      fitting.flatMap(({ files }) => files.flatMap(({ hashes: { sha1 } }) => sha1 ?? [])),
    );
    const isThere = project.kind === 'ok' && version;
    this.#found.set(key, isThere ? { project: project.value, version, hashes } : null);
  }

  /** For all instances. */
  dismiss(id: string): void {
    this.dismissed.add(id);
    saveDismissedSuggestions([...this.dismissed]);
  }

  isInstalling(id: string): boolean {
    return this.#installing.has(id);
  }

  async install(instance: InstanceRecord, suggestion: ModSuggestion): Promise<void> {
    const found = this.find(suggestion, instance);
    if (!found || this.#installing.has(suggestion.id)) return;
    this.#installing.add(suggestion.id);
    const answer = await contentStore.installMod(instance.id, found.version, found.project);
    this.#installing.delete(suggestion.id);
    if (!answer.success && answer.error !== CANCELLED) {
      const reason = answer.failure ? installFailureText(answer.failure) : answer.error;
      tellInstallFailure(found.project.name, new Error(reason));
    }
  }
}

/** The loader is part of the key: a mod can have a different version for each loader. */
function keyOf({ source, id }: ModSuggestion, instance: InstanceRecord): string {
  return [source, id, instance.gameType, gameVersionOf(instance)].join(':');
}

export const modSuggestionsStore = new ModSuggestionsStore();
