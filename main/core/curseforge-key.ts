import { buildSettings } from './build-settings.ts';
import { appSettings, saveSettings } from './settings.ts';

/** The player's own key, else the one that this copy was set up with; empty switches CurseForge off. */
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
