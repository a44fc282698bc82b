import type { Shortcut } from '../platform.ts';
import { callMethod, createObject, interfaceOf, release, type Pointer } from './com.ts';
import { APPLICATION_ID, PROPERTY_STORE, setProperties } from './properties.ts';

const SHELL_LINK = '00021401-0000-0000-C000-000000000046';
export const I_SHELL_LINK = '000214F9-0000-0000-C000-000000000046';
const I_PERSIST_FILE = '0000010B-0000-0000-C000-000000000046';

// The place of each method in its object's table of methods, for `callMethod`.
const LINK = { SetDescription: 7, SetArguments: 11, SetIconLocation: 17, SetPath: 20 };
const FILE = { Save: 6 };

export interface Link {
  target: string;
  args: string[];
  description: string;
  iconFile?: string | undefined;
  properties: [key: Buffer, text: string][];
}

/** Makes a link, which is then saved as a shortcut or added to the jump list. */
export function createLink(options: Link): Pointer {
  const link = createObject(SHELL_LINK, I_SHELL_LINK);
  callMethod(link, LINK.SetPath, 'str16', options.target);
  callMethod(link, LINK.SetArguments, 'str16', commandLine(options.args));
  callMethod(link, LINK.SetDescription, 'str16', options.description);
  if (options.iconFile) callMethod(link, LINK.SetIconLocation, 'str16, int', options.iconFile, 0);
  const store = interfaceOf(link, PROPERTY_STORE);
  setProperties(store, options.properties);
  release(store);
  return link;
}

/** Throws when Windows can't write the file. */
export function writeWindowsShortcut({ file, appId, ...shortcut }: Shortcut): void {
  const link = createLink({ ...shortcut, properties: [[APPLICATION_ID, appId]] });
  const persistent = interfaceOf(link, I_PERSIST_FILE);
  try {
    callMethod(persistent, FILE.Save, 'str16, bool', file, true);
  } finally {
    release(persistent, link);
  }
}

/** Escapes no quotation marks: on Windows, no path or argument of this program can hold one. */
export function commandLine(args: string[]): string {
  return args.map((arg) => `"${arg}"`).join(' ');
}
