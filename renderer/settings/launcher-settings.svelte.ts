import { defaultSettings } from '../../bridge/default-settings.ts';
import type { AppSettings } from '../../bridge/records/settings.ts';
import { api } from '../base/api.ts';
import { isStored } from './stored-change.ts';

/** Shown until the settings are loaded. Analytics are off: the player may not have allowed them. */
const AT_FIRST: AppSettings = {
  ...defaultSettings(api.app.platform),
  preferDedicatedGpu: false,
  disableAnalytics: true,
};

/** The settings that are on or off. */
export type SwitchKey = {
  [Key in keyof AppSettings]: AppSettings[Key] extends boolean ? Key : never;
}[keyof AppSettings];

/** The launcher's settings, as one settings page shows and changes them. */
export class LauncherSettings {
  #values = $state.raw(AT_FIRST);
  readonly #ready = this.#load();

  get curseforgeApiKey(): string {
    return this.#values.curseforgeApiKey;
  }

  isOn(key: SwitchKey): boolean {
    return this.#values[key];
  }

  /** Shows the change at once. If it can't be stored, takes it back and returns false. */
  async set(change: Partial<AppSettings>): Promise<boolean> {
    await this.#ready;
    const before = Object.fromEntries(
      (Object.keys(change) as (keyof AppSettings)[]).map((key) => [key, this.#values[key]]),
    );
    this.#values = { ...this.#values, ...change };
    if (await isStored(api.settings.set(change))) return true;
    this.#values = { ...this.#values, ...before };
    return false;
  }

  async #load(): Promise<void> {
    try {
      this.#values = await api.settings.getAll();
    } catch (error) {
      console.error('The settings could not be read:', error);
    }
  }
}
