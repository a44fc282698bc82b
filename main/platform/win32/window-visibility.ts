/*
 * Reads titles and changes the visibility of windows by their handles, through functions of
 * user32.dll. Callers check nothing first except in `showWindow`, which looks whether the window
 * still exists.
 */
import koffi from 'koffi';
import type { Pointer } from './com.ts';

const user = koffi.load('user32.dll');
const getTitle = user.func('int __stdcall GetWindowTextW(void *window, void *text, int length)');
const isMinimized = user.func('bool __stdcall IsIconic(void *window)');
const changeWindow = user.func('bool __stdcall ShowWindow(void *window, int command)');
const enable = user.func('bool __stdcall EnableWindow(void *window, int isEnabled)');
const isWindow = user.func('bool __stdcall IsWindow(void *window)');
const setForeground = user.func('bool __stdcall SetForegroundWindow(void *window)');

const HIDE = 0;
const SHOW = 5;
const SHOW_WITHOUT_FOCUS = 8;
const RESTORE = 9;
const MAX_TITLE = 512;

export function titleOf(window: Pointer): string {
  const text = Buffer.alloc(2 * MAX_TITLE);
  const length = getTitle(window, text, MAX_TITLE) as number;
  // Windows returns the length in UTF-16 units of two bytes, without the closing zero: for "Mail"
  // it is 4, so 8 bytes are read. A title over 511 units is cut.
  return text.toString('utf16le', 0, 2 * length);
}

export function hideWindow(window: Pointer): void {
  changeWindow(window, HIDE);
}

/** Lets a window take clicks and keys again. */
export function enableWindow(window: Pointer): void {
  enable(window, 1);
}

/** Returns false when the window is gone. */
export function showWindow(window: Pointer, options: { focus: boolean }): boolean {
  if (!isWindow(window)) return false;
  if (!options.focus) {
    changeWindow(window, SHOW_WITHOUT_FOCUS);
    return true;
  }
  // SHOW would leave a minimised window minimised, and RESTORE would shrink a maximised one.
  changeWindow(window, isMinimized(window) ? RESTORE : SHOW);
  setForeground(window);
  return true;
}
