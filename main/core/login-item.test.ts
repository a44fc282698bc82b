/*
 * Tests that the login item follows a moved program, but that one the player switched off or
 * removed is left alone. Each test begins with an autostart file that `applyLoginItem` wrote for
 * an old executable; `startFrom` then swaps the platform to imitate a start from another folder
 * before `syncLoginItemAtStartup` runs. The tests read the real file, so they run on Linux alone.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DesktopApp } from '../platform/app.ts';
import { setPlatform } from '../platform/current.ts';
import type { Installation } from '../platform/installation.ts';
import type { Platform } from '../platform/platform.ts';
import { applyLoginItem, syncLoginItemAtStartup } from './login-item.ts';
import { appSettings } from './settings.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'login-item-'));
  file = path.join(folder, 'autostart', 'Tarnwick.desktop');
  // Must come before `applyLoginItem`, or the entry would land outside the temporary folder that
  // `file` points into.
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  Object.assign(appSettings, { autoLaunch: true, autoLaunchMinimized: true });
  startFrom('/opt/old/tarnwick');
  applyLoginItem();
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

function startFrom(executable: string): void {
  const installation = { executable } as Installation;
  const app = new DesktopApp({ installation } as ConstructorParameters<typeof DesktopApp>[0]);
  setPlatform({ app } as unknown as Platform);
}

const onLinux = test.skipIf(process.platform !== 'linux');

onLinux('the login item follows the program to another folder', () => {
  startFrom('/opt/new/tarnwick');
  syncLoginItemAtStartup();
  expect(readFileSync(file, 'utf8')).toContain('Exec="/opt/new/tarnwick" "--hidden"\n');
});

onLinux.each(['Hidden=true', 'X-GNOME-Autostart-enabled=false'])('stays off with %s', (line) => {
  // The old path alone would call for a rewrite. That the text stays the same shows that either
  // line makes the item count as off, and outside Windows the sync then returns early.
  const text = `[Desktop Entry]\nExec="/opt/old/tarnwick"\n${line}\n`;
  writeFileSync(file, text);
  startFrom('/opt/new/tarnwick');
  syncLoginItemAtStartup();
  expect(readFileSync(file, 'utf8')).toBe(text);
});

onLinux('stays away when the player has removed it', () => {
  // `autoLaunch` is still on here, so it is the missing file alone that keeps the sync from
  // writing.
  rmSync(file);
  syncLoginItemAtStartup();
  expect(() => readFileSync(file)).toThrow('ENOENT');
});
