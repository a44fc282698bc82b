import { getPlatform } from '../../platform/current.ts';
import { isFailureTold } from '../../platform/failure-message.ts';
import type { PlatformWindow } from '../../platform/platform.ts';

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

export function isAnyWindowFocused(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isFocused);
}

/**
 * Whether the page of any window runs. On Windows, the page of a hidden window runs, too. The page
 * "unseen.html", which only sends notices while all windows are hidden, doesn't count.
 */
export function isAnyWindowAwake(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isAwake);
}

/** Whether the program can't show any window, and has told the player so. */
export function hasFailedToShow(): boolean {
  return isFailureTold() && getPlatform().windows.list().length === 0;
}
