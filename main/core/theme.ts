import { API } from '../../bridge/api.ts';
import type { ThemeSource } from '../../bridge/records/window.ts';
import { createLogger } from '../base/log.ts';
import { getPlatform } from '../platform/current.ts';
import { serve } from './bridge.ts';

const log = createLogger('Theme');

const THEME_SOURCES: ThemeSource[] = ['system', 'light', 'dark'];

/** Lets pages set their `prefers-color-scheme`. It isn't stored: they set it at each start. */
export function registerThemeRequests(): void {
  serve(API.theme, { setSource: setThemeSource });
}

function setThemeSource(source: ThemeSource): void {
  if (THEME_SOURCES.includes(source)) getPlatform().windows.setThemeSource(source);
  else log.warn(`Ignoring invalid theme source: ${String(source)}`);
}
