import { existsSync } from 'node:fs';
import path from 'node:path';

/**
 * Programs that not every machine has: the tests that need them, and the Debian packages that bring
 * them. (JavaScript, since tools on an older Node.js read it.)
 */
const PROGRAMS = {
  Xvfb: { tests: 'with windows on a screen', package: 'xvfb' },
  'dbus-daemon': { tests: 'of the tray and the notices', package: 'dbus-daemon' },
  gio: { tests: 'of starts by the desktop', package: 'libglib2.0-bin' },
  java: { tests: 'with a real Java', package: 'default-jre-headless' },
};

/** @param {keyof typeof PROGRAMS} name */
export function findProgram(name) {
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return folders.map((folder) => path.join(folder, name)).find((file) => existsSync(file));
}

/** What is passed over here, and what to install for it. Other systems have no such packages. */
export function passedOver() {
  if (process.platform !== 'linux') return [];
  const missing = Object.keys(PROGRAMS).filter((name) => !findProgram(name));
  return missing.map((name) => PROGRAMS[name]);
}
