/*
 * Holds the state of a dialog that swaps an installed file for another version of the same
 * project. `open` records the instance and item as the target and starts `#load`, whose answer
 * goes into `#state`; the derived lists pick from it what is shown. `apply` hands the chosen
 * version to `applyUpdates` and closes the dialog if that worked. Both async methods compare the
 * target after waiting and drop their result if `open` has replaced it meanwhile.
 */
import type { PlatformItem } from '../../../bridge/content-platforms.ts';
import type { ProjectVersion } from '../../../bridge/records/content.ts';
import { instanceLoaders } from '../../discover/compatibility.ts';
import { getVersions } from '../../discover/platform-requests.ts';
import { gameVersionOf, instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { applyUpdates } from '../content/apply-updates.ts';

type VersionsState =
  | { kind: 'loading' }
  | { kind: 'ok'; versions: readonly ProjectVersion[] }
  | { kind: 'empty' }
  | { kind: 'error'; message: string };

interface Target {
  instanceId: string;
  item: PlatformItem;
}

/** Puts another version, newer or older, in the place of an installed file. */
class ChangeModVersionStore {
  #isOpen = $state(false);
  /** Not cleared on closing: the dialog still shows it while fading out. */
  #target = $state.raw<Target>();
  #state = $state.raw<VersionsState>({ kind: 'loading' });
  #applyingVersionId = $state<string | null>(null);
  hidesIncompatible = $state(true);

  readonly #versions = $derived(this.#state.kind === 'ok' ? this.#state.versions : []);
  readonly #compatible = $derived(this.#versions.filter((version) => this.isCompatible(version)));

  /** Some versions are for the instance's game version, and others aren't. */
  readonly isMixed = $derived(
    this.#compatible.length > 0 && this.#compatible.length < this.#versions.length,
  );

  /**
   * Versions are hidden only if compatible ones remain. If none of five versions fits, `isMixed`
   * is false and all five are shown instead of an empty list.
   */
  readonly shown = $derived(
    this.hidesIncompatible && this.isMixed ? this.#compatible : this.#versions,
  );

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get item(): PlatformItem | undefined {
    return this.#target?.item;
  }

  get state(): VersionsState {
    return this.#state;
  }

  get applyingVersionId(): string | null {
    return this.#applyingVersionId;
  }

  /**
   * Without a target, or if its instance isn't known, every version counts as compatible, so none
   * is hidden.
   */
  isCompatible({ gameVersions }: ProjectVersion): boolean {
    const instance = this.#target && instancesStore.getById(this.#target.instanceId);
    return !instance || gameVersions.includes(gameVersionOf(instance));
  }

  open(instanceId: string, item: PlatformItem): void {
    // This is a new object on each call, even for the same item: `#load` and `apply` tell by
    // identity whether they are still current.
    this.#target = { instanceId, item };
    this.#isOpen = true;
    // An `apply` still running for the previous target returns without clearing this, so it has to
    // be cleared here.
    this.#applyingVersionId = null;
    this.hidesIncompatible = true;
    void this.#load(this.#target);
  }

  close(): void {
    this.#isOpen = false;
  }

  retry(): void {
    if (this.#target) void this.#load(this.#target);
  }

  async apply(version: ProjectVersion): Promise<void> {
    const target = this.#target;
    // Only one change runs at a time; further calls are ignored until it has ended.
    if (!target || this.#applyingVersionId !== null) return;
    const { instanceId, item } = target;
    const { source, contentType, versionId } = item;
    if (version.id === versionId) return;
    this.#applyingVersionId = version.id;
    const update = { mod: item, latestVersion: version, source, contentType };
    const hasWorked = await applyUpdates(instanceId, [update]);
    // The user may have gone on to another mod.
    if (this.#target !== target) return;
    // Cleared after a failure too, so that the user can try again in the dialog, which then stays
    // open.
    this.#applyingVersionId = null;
    if (hasWorked) this.close();
  }

  /** Loads the versions for every game version: the user can show incompatible ones too. */
  async #load(target: Target): Promise<void> {
    const { projectId, source, contentType } = target.item;
    this.#state = { kind: 'loading' };
    const instance = instancesStore.getById(target.instanceId);
    // Only mods are narrowed down by loader. Other content, or an unknown instance, is asked for
    // without a filter.
    const filter =
      instance && contentType === 'mod' ? { loaders: instanceLoaders(instance) } : undefined;
    const answer = await getVersions({ id: projectId, source, type: contentType }, filter);
    // Otherwise a slow answer for an earlier item would overwrite the list of the current one.
    if (this.#target !== target) return;
    // An error answer is stored as it is and serves as the state. An 'ok' answer without versions
    // ends as 'empty'.
    if (answer.kind === 'error') this.#state = answer;
    else if (answer.kind === 'ok' && answer.value.length > 0) {
      this.#state = { kind: 'ok', versions: answer.value };
    } else this.#state = { kind: 'empty' };
  }
}

export const changeModVersionStore = new ChangeModVersionStore();
