import type { JavaSource } from '../../bridge/records/java.ts';
import type { AppSettings } from '../../bridge/records/settings.ts';
import { SETTINGS_FILE } from './paths.ts';
import { SettingsStore, type SettingsListener } from './settings-store.ts';
import { getTokenCipher } from './token-cipher.ts';

export const settingsStore = new SettingsStore({ file: SETTINGS_FILE, cipher: getTokenCipher });

/** The live settings. They are loaded while the program's modules load. */
export const appSettings: AppSettings = settingsStore.values;

export function saveSettings(): void {
  settingsStore.save();
}

/** Calls `listener` with the changed settings whenever a page has changed some. */
export function onSettingsChanged(listener: SettingsListener): () => void {
  return settingsStore.onChange(listener);
}

export function setJavaSourceOverride(majorVersion: number, source: JavaSource): void {
  const overrides = { ...appSettings.javaSourceOverrides };
  if (source === 'auto') delete overrides[majorVersion];
  else overrides[majorVersion] = source;
  appSettings.javaSourceOverrides = overrides;
  saveSettings();
}

export function getAnalyticsClientId(): string {
  return settingsStore.getAnalyticsClientId();
}

/** A Flatpak never offers offline accounts, whatever the setting says. */
export function areOfflineAccountsDisabled(): boolean {
  return appSettings.disableOfflineAccounts || Boolean(process.env.FLATPAK_ID);
}
