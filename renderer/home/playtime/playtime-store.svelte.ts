import { untrack } from 'svelte';
import type { PlaytimeSummary } from '../../../bridge/records/playtime.ts';
import { api } from '../../base/api.ts';

const EMPTY_SUMMARY: PlaytimeSummary = {
  daily: [],
  chartDays: 7,
  sessionCount: 0,
  longestSessionSeconds: 0,
};

/** How long the player played lately, and whether that is counted at all. */
class PlaytimeStore {
  #disabled = $state(false);
  #summary = $state.raw(EMPTY_SUMMARY);
  #isLoaded = false;

  get disabled(): boolean {
    return this.#disabled;
  }

  get summary(): PlaytimeSummary {
    return this.#summary;
  }

  /** Only the first call does anything: from then on the store follows the back end. */
  load(): Promise<void> {
    return untrack(() => this.#load());
  }

  /** Must also be called when a new day begins: the back end sends no event then. */
  async refresh(): Promise<void> {
    try {
      this.#summary = await api.playtime.getSummary();
    } catch (error) {
      console.warn('The play time is as it was before:', error);
    }
  }

  /** Changes `disabled` at once. If the setting can't be stored, changes it back and throws. */
  async setDisabled(disabled: boolean): Promise<void> {
    this.#disabled = disabled;
    try {
      await api.settings.set({ disablePlaytimeTracking: disabled });
    } catch (error) {
      this.#disabled = !disabled;
      throw error;
    }
  }

  async #load(): Promise<void> {
    if (this.#isLoaded) return;
    this.#isLoaded = true;
    api.playtime.onSummaryChanged((summary) => (this.#summary = summary));
    try {
      this.#disabled = (await api.settings.getAll()).disablePlaytimeTracking;
    } catch (error) {
      console.warn('Play time counts as counted:', error);
    }
  }
}

export const playtimeStore = new PlaytimeStore();
