/*
 * Mirrors five settings in memory, so that screens can read them without waiting. `load` fills the
 * mirror once, and the setters change it before they store. Both publish through `#show`, which
 * swaps the object and then calls the listeners, for code that doesn't follow Svelte state.
 */
import type { AppSettings } from '../../../bridge/records/settings.ts';
import { api } from '../api.ts';

type Toggles = Pick<
  AppSettings,
  | 'disableFriendsList'
  | 'disableOfflineAccounts'
  | 'disableQuickplay'
  | 'disableDeleteNameConfirmation'
  | 'disableModSuggestions'
>;

/** Settings that switch whole features off, so that screens can hide them at once. */
export class FeatureToggleStore {
  /**
   * Until the settings are loaded, every feature counts as switched on.
   */
  #toggles = $state.raw<Readonly<Toggles>>({
    disableFriendsList: false,
    disableOfflineAccounts: false,
    disableQuickplay: false,
    disableDeleteNameConfirmation: false,
    disableModSuggestions: false,
  });
  #loaded = $state(false);
  #listeners = new Set<() => void>();

  get disableFriendsList(): boolean {
    return this.#toggles.disableFriendsList;
  }

  get disableOfflineAccounts(): boolean {
    return this.#toggles.disableOfflineAccounts;
  }

  get disableQuickplay(): boolean {
    return this.#toggles.disableQuickplay;
  }

  /** Deleting an instance doesn't ask for its name. */
  get disableDeleteNameConfirmation(): boolean {
    return this.#toggles.disableDeleteNameConfirmation;
  }

  get disableModSuggestions(): boolean {
    return this.#toggles.disableModSuggestions;
  }

  get loaded(): boolean {
    return this.#loaded;
  }

  async load(): Promise<void> {
    if (this.#loaded) return;
    let toggles: Toggles;
    try {
      const settings = await api.settings.getAll();
      toggles = {
        disableFriendsList: settings.disableFriendsList,
        disableOfflineAccounts: settings.disableOfflineAccounts,
        disableQuickplay: settings.disableQuickplay,
        disableDeleteNameConfirmation: settings.disableDeleteNameConfirmation,
        disableModSuggestions: settings.disableModSuggestions,
      };
    } catch (error) {
      console.warn('The switched off features are unknown until they are loaded again:', error);
      return;
    }
    // This comes before `#show`, so that listeners already find `loaded` true when they are
    // called.
    this.#loaded = true;
    this.#show(toggles);
  }

  /** Returns the function that stops listening. */
  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async setFriendsList(enabled: boolean): Promise<void> {
    // The setting says "disable", so the value is turned round: `setFriendsList(false)` stores
    // `disableFriendsList: true`.
    await this.#set('disableFriendsList', !enabled);
  }

  async setQuickplayDisabled(disabled: boolean): Promise<void> {
    await this.#set('disableQuickplay', disabled);
  }

  async setDeleteNameConfirmationDisabled(disabled: boolean): Promise<void> {
    await this.#set('disableDeleteNameConfirmation', disabled);
  }

  async setModSuggestionsDisabled(disabled: boolean): Promise<void> {
    await this.#set('disableModSuggestions', disabled);
  }

  /** Screens change at once. If storing fails, they change back and the caller gets the error. */
  async #set(key: keyof Toggles, value: boolean): Promise<void> {
    this.#show({ ...this.#toggles, [key]: value });
    try {
      await api.settings.set({ [key]: value });
    } catch (error) {
      // Only this key is taken back, on top of the toggles as they are now. Restoring a copy from
      // before the call would also undo a switch that was changed while this one was being stored.
      this.#show({ ...this.#toggles, [key]: !value });
      throw error;
    }
  }

  #show(toggles: Toggles): void {
    // The new object is in place before the first listener runs, so listeners can read the
    // getters. They run synchronously, within the call that made the change.
    this.#toggles = toggles;
    for (const listener of this.#listeners) listener();
  }
}

export const featureToggleStore = new FeatureToggleStore();
