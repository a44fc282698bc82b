import { getPlatform } from '../../platform/current.ts';

export function isAnyWindowVisible(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isVisible);
}

/** Whether any page hears what happens, seen or not. */
export function isAnyWindowAwake(): boolean {
  return getPlatform()
    .windows.list()
    .some((window) => window.isAwake);
}
