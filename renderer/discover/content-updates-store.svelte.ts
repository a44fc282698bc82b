import { SvelteMap, SvelteSet } from 'svelte/reactivity';
import { isFresh } from '../../bridge/is-fresh.ts';
import type {
  ContentItem,
  ModpackLink,
  ModpackUpdate,
  ModpackUpdatePreview,
  ModUpdate,
} from '../../bridge/records/content.ts';
import { pathWhen } from '../../bridge/switched-off.ts';
import { api } from '../base/api.ts';

const MAX_AGE_MS = 300_000;

interface CheckOptions {
  /** Asks the platforms even when their last answers are still fresh. */
  force?: boolean;
}

/**
 * Holds the available updates of each instance's content. All keys are ids of instances; times are
 * milliseconds since 1970.
 */
export class ContentUpdatesStore {
  /** An instance has no entry until its updates are known. */
  readonly modUpdates = new SvelteMap<string, readonly ModUpdate[]>();

  /** The newer version of an instance's modpack, if there is one. */
  readonly modpackUpdates = new SvelteMap<string, ModpackUpdate>();

  /** The instances whose last check failed. */
  readonly updateCheckErrors = new SvelteSet<string>();

  readonly #checks = new SvelteMap<string, Promise<void>>();
  readonly #warmUps = new Map<string, Promise<void>>();
  readonly #checkedAt = new Map<string, number>();
  readonly #warmedAt = new Map<string, number>();
  /** The promises of `#hydrate`, which runs only once for each instance. */
  readonly #hydrations = new Map<string, Promise<void>>();
  /** The id of the instance whose page will offer an update of its modpack. */
  #offered = $state<string>();

  isCheckingUpdates(instanceId: string): boolean {
    return this.#checks.has(instanceId);
  }

  /** Joins the check that is running, if any. */
  async checkForUpdates(instanceId: string, { force = false }: CheckOptions = {}): Promise<void> {
    await shareRun(this.#checks, instanceId, () => this.#check(instanceId, force));
  }

  async checkForUpdatesIfStale(instanceId: string, maxAgeMs = MAX_AGE_MS): Promise<void> {
    const isChecked = isFresh(this.#checkedAt.get(instanceId) ?? 0, maxAgeMs);
    if (this.isCheckingUpdates(instanceId) || !isChecked) await this.checkForUpdates(instanceId);
  }

  /** Waits for a running check, which may have missed the latest change, and checks again. */
  async checkAgain(instanceId: string, options?: CheckOptions): Promise<void> {
    await this.#checks.get(instanceId);
    await this.checkForUpdates(instanceId, options);
  }

  /** Looks for a newer version of the instance's modpack, unless that was done a moment ago. */
  async warmModpackUpdate(instanceId: string, maxAgeMs = MAX_AGE_MS): Promise<void> {
    const running = this.#checks.get(instanceId) ?? this.#warmUps.get(instanceId);
    if (running) return running;
    await this.hydrateCachedUpdates(instanceId);
    const looks = [this.#checkedAt, this.#warmedAt].map((times) => times.get(instanceId) ?? 0);
    if (looks.some((lookedAt) => isFresh(lookedAt, maxAgeMs))) return;
    await shareRun(this.#warmUps, instanceId, async () => {
      await this.#checkModpack(instanceId, { force: false });
      this.#warmedAt.set(instanceId, Date.now());
    });
  }

  /** What an update of the modpack would change. Null when the changes are unknown. */
  async previewModpackUpdate(instanceId: string): Promise<ModpackUpdatePreview | null> {
    try {
      return await api.content.updates.previewModpack(instanceId);
    } catch (error) {
      console.error('The changes of a modpack update are unknown:', error);
      return null;
    }
  }

  /**
   * Makes the instance's page offer an update of its modpack when it opens. Returns false if there
   * is none to offer: then the game can start at once.
   */
  async offerBeforeLaunch(instanceId: string): Promise<boolean> {
    if (!this.modpackUpdates.has(instanceId)) return false;
    try {
      const { modpackLink } = await api.content.manifest.get(instanceId);
      if (!wantsReminder(modpackLink)) return false;
      this.#offered = instanceId;
      return true;
    } catch (error) {
      console.error('Whether a reminder is wanted is unknown:', error);
      return false;
    }
  }

  /** Returns whether the instance's page must offer a modpack update: true only the first time. */
  takeOffer(instanceId: string): boolean {
    if (this.#offered !== instanceId) return false;
    this.#offered = undefined;
    return true;
  }

  /** Loads the updates that the last run of the program found. */
  hydrateCachedUpdates(instanceId: string): Promise<void> {
    const known = this.#hydrations.get(instanceId) ?? this.#hydrate(instanceId);
    this.#hydrations.set(instanceId, known);
    return known;
  }

  /** Forgets the updates of items that are gone, or have another version by now. */
  reconcileUpdates(instanceId: string, installed: readonly ContentItem[]): void {
    const updates = this.modUpdates.get(instanceId);
    const waiting = updates?.filter(({ mod }) =>
      installed.some((item) => item.filePath === mod.filePath && item.versionId === mod.versionId),
    );
    if (waiting && waiting.length !== updates?.length) this.modUpdates.set(instanceId, waiting);
  }

  /** Corrects the paths in the updates: an item's path changes when it is switched on or off. */
  remapUpdatePaths(instanceId: string, items: readonly ContentItem[], enabled: boolean): void {
    const updates = this.modUpdates.get(instanceId);
    if (!updates) return;
    const moved = new Set(
      items.filter((item) => item.enabled !== enabled).map(({ filePath }) => filePath),
    );
    this.modUpdates.set(
      instanceId,
      updates.map((update) => {
        const { filePath } = update.mod;
        if (!moved.has(filePath)) return update;
        const mod = { ...update.mod, filePath: pathWhen(enabled, filePath), enabled };
        return { ...update, mod };
      }),
    );
  }

  forgetCheckTimes(): void {
    this.#checkedAt.clear();
    this.#warmedAt.clear();
  }

  async #check(instanceId: string, force: boolean): Promise<void> {
    try {
      const { updates, errors } = await api.content.updates.check(instanceId, force);
      if (errors > 0 && updates.length === 0) {
        this.updateCheckErrors.add(instanceId);
      } else {
        this.modUpdates.set(instanceId, updates);
        this.updateCheckErrors.delete(instanceId);
      }
      await this.#checkModpack(instanceId, { force });
    } catch (error) {
      console.error('Updates of content are unknown:', error);
      this.updateCheckErrors.add(instanceId);
    }
    this.#checkedAt.set(instanceId, Date.now());
  }

  async #checkModpack(instanceId: string, { force }: { force: boolean }): Promise<void> {
    try {
      const update = await api.content.updates.checkModpack(instanceId, force);
      if (update) this.modpackUpdates.set(instanceId, update);
      else this.modpackUpdates.delete(instanceId);
    } catch (error) {
      // The update that was found earlier is kept.
      console.error('A newer version of a modpack is unknown:', error);
    }
  }

  async #hydrate(instanceId: string): Promise<void> {
    try {
      const { mods, modpack } = await api.content.updates.getCached(instanceId);
      if (this.#checkedAt.has(instanceId)) return;
      if (mods && !this.modUpdates.has(instanceId)) this.modUpdates.set(instanceId, mods.updates);
      if (modpack && !this.modpackUpdates.has(instanceId)) {
        if (modpack.update) this.modpackUpdates.set(instanceId, modpack.update);
        this.#warmedAt.set(instanceId, modpack.checkedAt);
      }
      if (mods && modpack) {
        this.#checkedAt.set(instanceId, Math.min(mods.checkedAt, modpack.checkedAt));
      }
    } catch (error) {
      console.error('The updates of before are unknown:', error);
    }
  }
}

export const contentUpdatesStore = new ContentUpdatesStore();

export function wantsReminder(link: ModpackLink | null | undefined): link is ModpackLink {
  return link?.status === 'linked' && !link.locked;
}

/** Starts the work, or waits for the work that is already under way for this key. */
function shareRun(
  runs: Map<string, Promise<void>>,
  key: string,
  work: () => Promise<void>,
): Promise<void> {
  const running = runs.get(key);
  if (running) return running;
  const run = work().finally(() => runs.delete(key));
  runs.set(key, run);
  return run;
}
