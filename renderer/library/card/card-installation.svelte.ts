import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { downloadsStore, type InstanceDownloadRow } from '../downloads/downloads-store.svelte.ts';
import { gameStore } from '../games/game-store.svelte.ts';

/** Times after an installation's end: when the full ring begins to fade, and when it is removed. */
const FADE_MS = 400;
const END_MS = 1000;

/** A card that scrolls out of sight and back doesn't show the same completion again. */
const shownCompletions = new WeakSet<InstanceDownloadRow>();

/** Tells one card whether its instance is installed, and when an installation has just ended. */
export class CardInstallation {
  readonly #instanceId: () => string;
  #isChecking = $state(false);
  #completion = $state<'none' | 'full' | 'fading'>('none');
  #timers: ReturnType<typeof setTimeout>[] = [];

  constructor(instanceId: () => string) {
    this.#instanceId = instanceId;
  }

  /** Undefined before the first check, and if the check failed. */
  get installed(): boolean | undefined {
    return gameStore.getInstallation(this.#instanceId())?.installed;
  }

  get isChecking(): boolean {
    return this.#isChecking;
  }

  /** An installation has just ended, and the card shows it. */
  get isCompleting(): boolean {
    return this.#completion !== 'none';
  }

  get isFading(): boolean {
    return this.#completion === 'fading';
  }

  async check(): Promise<void> {
    const id = this.#instanceId();
    if (downloadsStore.isInstanceInstalling(id)) return;
    const answer = gameStore.checkInstallation(id);
    // A cached answer comes at once: the card shows "checking" only while the back end is asked.
    this.#isChecking = gameStore.installationChecksInFlight.has(id);
    await answer;
    this.#isChecking = false;
  }

  complete(row: InstanceDownloadRow): void {
    if (shownCompletions.has(row)) return;
    shownCompletions.add(row);
    const id = this.#instanceId();
    contentUpdatesStore.modpackUpdates.delete(id);
    void contentUpdatesStore.checkForUpdates(id, { force: true });

    this.stop();
    this.#completion = 'full';
    this.#timers = [
      setTimeout(() => (this.#completion = 'fading'), FADE_MS),
      setTimeout(() => (this.#completion = 'none'), END_MS),
    ];
  }

  /** To be called when the card goes away. */
  stop(): void {
    for (const timer of this.#timers) clearTimeout(timer);
  }
}
