import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow } from '../../platform/platform.ts';

/** Puts a window before the player, wherever it was. */
export function bringForward(window: PlatformWindow): void {
  if (!window.isVisible) window.show();
  if (window.isMinimized) window.restore();
  window.focus();
}

export function isAnyWindowVisible(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isVisible);
}

/** Whether the player has one in front. */
export function isAnyWindowFocused(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isFocused);
}

/** Whether any page hears what happens, seen or not. */
export function isAnyWindowAwake(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isAwake);
}

/** Whether the player was told that no window can be shown. The program then only waits for its update. */
export function hasFailedToShow(): boolean {
  return process.exitCode !== undefined && getPlatform().windows.list().length === 0;
}
