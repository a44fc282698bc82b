import { getPlatform } from '../../platform/current.ts';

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
