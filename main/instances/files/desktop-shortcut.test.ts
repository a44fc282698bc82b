import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { setPlatform } from '../../platform/current.ts';
import { RecordingPlatform } from '../../platform/recording.ts';
import { createDesktopShortcut } from './desktop-shortcut.ts';

let platform: RecordingPlatform;

beforeEach(() => {
  platform = new RecordingPlatform();
  platform.app.isPackaged = true;
  platform.system.desktop = mkdtempSync(path.join(tmpdir(), 'desktop-'));
  setPlatform(platform);
});
afterEach(() => rmSync(platform.system.desktop, { recursive: true }));

const windows = { isWindows: true } as const;
const instance = { id: 'my-world', name: 'My: World?', icon: 'cake' } as InstanceRecord;

test('a shortcut starts its instance, with its picture and beside others of its name', async () => {
  const { desktop } = platform.system;
  writeFileSync(path.join(desktop, 'My World.lnk'), '');
  const picture = sharp({ create: { width: 300, height: 64, channels: 3, background: 'red' } });
  const png = await picture.png().toBuffer();
  const file = path.join(desktop, 'My World (2).lnk');
  expect(await createDesktopShortcut(instance, png, windows)).toEqual({
    success: true,
    path: file,
    iconFallback: false,
  });
  const [shortcut] = platform.shell.shortcuts;
  const { file: target, args } = platform.app.executable;
  expect(shortcut).toMatchObject({ file, target, description: 'My: World?' });
  expect(shortcut!.args).toEqual([...args, '--launch-instance=my-world']);
  const icon = readFileSync(shortcut!.iconFile);
  expect([icon[6], icon[7]]).toEqual([0, 64]);
  expect(icon.subarray(22).equals(png)).toBe(true);

  const withJpeg = createDesktopShortcut(instance, await picture.jpeg().toBuffer(), windows);
  expect(await withJpeg).toMatchObject({ success: true, iconFallback: true });
});

test.each([
  ['unsupported-platform', () => createDesktopShortcut(instance, null, { isWindows: false })],
  ['instance-not-found', () => createDesktopShortcut(null, null, windows)],
  [
    'dev-mode-disabled',
    () => {
      platform.app.isPackaged = false;
      return createDesktopShortcut(instance, null, windows);
    },
  ],
  [
    'write-failed',
    () => {
      platform.shell.writeShortcut = () => Promise.reject(new Error('refused'));
      return createDesktopShortcut(instance, null, windows);
    },
  ],
])('a shortcut can fail with "%s"', async (error, create) => {
  expect(await create()).toEqual({ success: false, error });
});
