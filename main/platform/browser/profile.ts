import { mkdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import type { Bounds } from '../platform.ts';

const log = createLogger('Windows/Profile');

/** Where a window is to appear. Without a position the system chooses one. */
export interface Place {
  bounds: Partial<Bounds> & { width: number; height: number };
  isMaximized: boolean;
}

export interface ProfileOptions {
  /** Addresses of DNS over HTTPS; the system's resolver stays the fallback. */
  secureDns: string[];
  /** The address and the place of the first window. Without a place, the last one is kept. */
  first: { address: string; place: Place | undefined };
}

type Json = Record<string, unknown>;

/**
 * Writes settings into the browser's profile, before the browser starts. The frame is dark, so that
 * no window flashes white. The first window's place is set, so that it doesn't jump there later.
 */
export function prepareProfile(profileDir: string, options: ProfileOptions): void {
  mkdirSync(path.join(profileDir, 'Default'), { recursive: true });
  removeForeignLock(profileDir);
  const preferences = path.join(profileDir, 'Default', 'Preferences');
  change(preferences, {
    browser: {
      theme: { color_scheme: DARK, color_scheme2: DARK },
      app_window_placement: firstPlacement(preferences, options.first),
    },
    extensions: { theme: { system_theme: BROWSER_THEME } },
    credentials_enable_service: false,
    translate: { enabled: false },
  });
  change(path.join(profileDir, 'Local State'), {
    dns_over_https: {
      mode: options.secureDns.length > 0 ? 'automatic' : 'off',
      templates: options.secureDns.join(' '),
    },
  });
}

/**
 * Empties the browser's list of downloads, before the browser starts. The list lies in "History",
 * but the browser would restore it from "shared_proto_db".
 */
export async function forgetDownloads(profileDir: string): Promise<void> {
  try {
    for (const name of ['History', 'shared_proto_db']) {
      await removeAll(path.join(profileDir, 'Default', name));
    }
  } catch (error) {
    log.debug('The list of downloads stays:', errorMessage(error));
  }
}

const DARK = 2;
const BROWSER_THEME = 0;

/**
 * Returns the first window's place as the browser reads it: under one key that contains dots. The
 * browser saves it in another form, as nested objects, one for each part of the key.
 */
function firstPlacement(preferences: string, { address, place }: ProfileOptions['first']): Json {
  const { hostname, pathname } = new URL(address);
  const name = `${hostname}_${pathname}`;
  const placement = place ? placementOf(place) : notedPlacement(preferences, name.split('.'));
  return placement ? { [name]: placement } : {};
}

function placementOf({ bounds, isMaximized }: Place): Json | undefined {
  const { x, y, width, height } = bounds;
  if (x === undefined || y === undefined) return undefined;
  return { left: x, top: y, right: x + width, bottom: y + height, maximized: isMaximized };
}

function notedPlacement(preferences: string, levels: string[]): Json | undefined {
  const noted = ['browser', 'app_window_placement', ...levels].reduce<unknown>(
    (inner, level) => (isJsonObject(inner) ? inner[level] : undefined),
    readJson(preferences),
  );
  return isJsonObject(noted) ? noted : undefined;
}

/** Merges the values into a file of the profile. The browser adds what else it needs. */
function change(file: string, values: Json): void {
  const stored = readJson(file);
  const before = JSON.stringify(stored);
  const after = JSON.stringify(merge(stored, values));
  if (after === before) return;
  try {
    writeTextAtomic(file, after);
  } catch (error) {
    log.warn('The profile of the windows could not be written:', error);
  }
}

function readJson(file: string): Json {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Json;
  } catch {
    // The file is missing or broken: a new one is written.
    return {};
  }
}

function merge(stored: Json, values: Json): Json {
  const merged = { ...stored };
  for (const [name, value] of Object.entries(values)) {
    merged[name] = isJsonObject(value)
      ? merge(isJsonObject(merged[name]) ? merged[name] : {}, value)
      : value;
  }
  return merged;
}

/**
 * Deletes the lock of a browser that crashed while the machine had another name. Otherwise, no
 * browser would start. This is safe, since only this copy of the program uses the profile.
 */
function removeForeignLock(profileDir: string): void {
  let owner: string;
  try {
    owner = readlinkSync(path.join(profileDir, 'SingletonLock'));
  } catch {
    return;
  }
  if (owner.slice(0, owner.lastIndexOf('-')) === hostname()) return;
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie']) {
    rmSync(path.join(profileDir, name), { force: true });
  }
}
