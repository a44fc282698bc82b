import { buildSettings } from './build-settings.ts';
import { appSettings, saveSettings } from './settings.ts';

/** Returns the player's own key, or else this build's key. If both are empty, CurseForge is off. */
export function getCurseforgeApiKey(): string {
  return appSettings.curseforgeApiKey || buildSettings.curseforgeApiKey;
}

export function isOwnCurseforgeKey(key: string): boolean {
  return key === appSettings.curseforgeApiKey;
}

export function setCurseforgeApiKey(key: string): void {
  appSettings.curseforgeApiKey = key;
  saveSettings();
}
