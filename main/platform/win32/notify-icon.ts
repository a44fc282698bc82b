import koffi from 'koffi';
import type { Pointer } from './com.ts';

// What the icon beside the clock needs, as Windows declares it.

const user = koffi.load('user32.dll');
const shell = koffi.load('shell32.dll');
const kernel = koffi.load('kernel32.dll');

const PROCEDURE = koffi.proto(
  'intptr_t __stdcall Procedure(void *window, uint32_t message, uintptr_t w, intptr_t l)',
);

type Procedure = (
  window: Pointer,
  message: number,
  w: number | bigint,
  l: number | bigint,
) => number | bigint;

/** Lets Windows call a function for as long as the program runs. */
export function registerProcedure(answer: Procedure): bigint {
  return koffi.register(answer, koffi.pointer(PROCEDURE));
}

koffi.struct('NotifyIcon', {
  size: 'uint32_t',
  window: 'void *',
  id: 'uint32_t',
  /** Tells Windows which of the fields below to use: a sum of `ICON_PARTS`. */
  parts: 'uint32_t',
  message: 'uint32_t',
  picture: 'void *',
  tip: koffi.array('char16_t', 128, 'String'),
  state: 'uint32_t',
  stateMask: 'uint32_t',
  text: koffi.array('char16_t', 256, 'String'),
  version: 'uint32_t',
  title: koffi.array('char16_t', 64, 'String'),
  kind: 'uint32_t',
  guid: koffi.array('uint8_t', 16),
  largePicture: 'void *',
});

const NOTHING = {
  size: koffi.sizeof('NotifyIcon'),
  window: null as Pointer | null,
  id: 1,
  parts: 0,
  message: 0,
  picture: null as Pointer | null,
  tip: '',
  state: 0,
  stateMask: 0,
  text: '',
  version: 0,
  title: '',
  kind: 0,
  guid: Array.from({ length: 16 }, () => 0),
  largePicture: null,
};

const notify = shell.func('bool __stdcall Shell_NotifyIconW(uint32_t action, NotifyIcon *icon)');

const ICON_ACTIONS = { add: 0, change: 1, remove: 2 };
export const ICON_PARTS = { message: 1, picture: 2, tip: 4, notice: 0x10 };

export function notifyIcon(
  action: keyof typeof ICON_ACTIONS,
  icon: Partial<typeof NOTHING>,
): boolean {
  return notify(ICON_ACTIONS[action], { ...NOTHING, ...icon }) as boolean;
}

export const createWindow = user.func(
  'void * __stdcall CreateWindowExW(uint32_t, str16 class, str16, uint32_t, int, int, int, int, void *, void *, void *, void *)',
);
export const setWindowLong = user.func(
  'void * __stdcall SetWindowLongPtrW(void *, int place, Procedure *)',
);
export const defaultProcedure = user.func(
  'intptr_t __stdcall DefWindowProcW(void *, uint32_t, uintptr_t, intptr_t)',
);
export const getMessage = user.func(
  'int __stdcall GetMessageW(void *, void *, uint32_t, uint32_t)',
);
export const dispatchMessage = user.func('intptr_t __stdcall DispatchMessageW(void *)');
export const postMessage = user.func(
  'bool __stdcall PostMessageW(void *, uint32_t, uintptr_t, intptr_t)',
);
export const namedMessage = user.func('uint32_t __stdcall RegisterWindowMessageW(str16)');
/** The first parameter may be the bytes of a PNG file. */
export const createIcon = user.func(
  'void * __stdcall CreateIconFromResourceEx(void *, uint32_t length, bool, uint32_t version, int width, int height, uint32_t)',
);
export const createMenu = user.func('void * __stdcall CreatePopupMenu()');
export const destroyMenu = user.func('bool __stdcall DestroyMenu(void *)');
export const appendMenu = user.func(
  'bool __stdcall AppendMenuW(void *, uint32_t, uintptr_t id, str16)',
);
export const trackMenu = user.func(
  'int __stdcall TrackPopupMenu(void *, uint32_t, int x, int y, int, void *window, void *)',
);
export const getCursor = user.func('bool __stdcall GetCursorPos(_Out_ int32_t *)');
/** Programs with a higher level are told first that the system shuts down. */
export const setShutdownLevel = kernel.func(
  'bool __stdcall SetProcessShutdownParameters(uint32_t level, uint32_t)',
);
export const setForeground = user.func('bool __stdcall SetForegroundWindow(void *)');
