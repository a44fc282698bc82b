import koffi from 'koffi';
import { callMethod, guid, type Pointer } from './com.ts';

/** The interface for the properties of a shortcut or a window. */
export const PROPERTY_STORE = '886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99';

// The place of each method in its object's table of methods, for `callMethod`.
const STORE = { SetValue: 6, Commit: 7 };

const APP_USER_MODEL = '9F4C2855-9F79-4B39-A8D0-E1D42DE1D5F3';

/** Shortcuts, windows, notices and jump lists with the same ID belong to one program. */
export const APPLICATION_ID = key(APP_USER_MODEL, 5);
/** What a taskbar button starts once it is pinned, and the icon and name that it then has. */
export const START_COMMAND = key(APP_USER_MODEL, 2);
export const START_ICON = key(APP_USER_MODEL, 3);
export const START_NAME = key(APP_USER_MODEL, 4);
export const TITLE = key('F29F85E0-4FF9-1068-AB91-08002B27B3D9', 2);

const TEXT = 31;
koffi.struct('PROPVARIANT', { kind: 'uint64_t', text: 'str16', unused: 'void *' });

export function setProperties(store: Pointer, entries: [key: Buffer, text: string][]): void {
  for (const [property, text] of entries) {
    const value = { kind: TEXT, text, unused: null };
    callMethod(store, STORE.SetValue, 'void *, PROPVARIANT *', property, value);
  }
  callMethod(store, STORE.Commit);
}

function key(id: string, number: number): Buffer {
  return Buffer.concat([guid(id), Buffer.from([number, 0, 0, 0])]);
}
