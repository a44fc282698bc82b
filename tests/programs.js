import { existsSync } from 'node:fs';
import path from 'node:path';

/**
 * Programs that not every machine has: the tests that need them, and the Debian packages that bring
 * them. This file is JavaScript, since `tools/test.mjs` also imports it on older Node.js versions.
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

/** Lists the tests that this machine skips, and the packages it lacks. Empty outside Linux. */
export function passedOver() {
  if (process.platform !== 'linux') return [];
  const missing = Object.keys(PROGRAMS).filter((name) => !findProgram(name));
  return missing.map((name) => PROGRAMS[name]);
}
