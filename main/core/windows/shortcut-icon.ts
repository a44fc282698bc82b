import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readPngSize } from '../../base/files/png.ts';
import { createLogger } from '../../base/log.ts';
import { APP_ICON_FILE, SHORTCUT_ICON_DIR } from '../paths.ts';

const log = createLogger('Shortcuts');

const ICO_HEADER_BYTES = 22;

/** Writes an instance's icon for Windows, or the program's icon if there is no usable picture. */
export async function writeShortcutIcon(
  instanceId: string,
  png: Uint8Array | null | undefined,
): Promise<{ path: string; fellBackToAppIcon: boolean }> {
  await mkdir(SHORTCUT_ICON_DIR, { recursive: true });
  const given = png && readPngSize(png) ? png : undefined;
  if (png && !given) log.warn('Provided icon is not a PNG; using app icon');
  const picture = given ?? (await readFile(APP_ICON_FILE));
  const file = path.join(SHORTCUT_ICON_DIR, `${instanceId}.ico`);
  await writeFile(file, icoFromPng(picture));
  return { path: file, fellBackToAppIcon: !given };
}

/** An ICO file may hold a PNG as it is. */
export function icoFromPng(png: Uint8Array): Buffer {
  const picture = Buffer.from(png);
  const header = Buffer.alloc(ICO_HEADER_BYTES);
  header.writeUInt16LE(1, 2); // an icon
  header.writeUInt16LE(1, 4); // one picture
  const { width = 0, height = 0 } = readPngSize(picture) ?? {};
  // Width and height have one byte each, in which 0 means 256 or more.
  header.writeUInt8(width < 256 ? width : 0, 6);
  header.writeUInt8(height < 256 ? height : 0, 7);
  header.writeUInt16LE(1, 10); // colour planes
  header.writeUInt16LE(32, 12); // bits per pixel
  header.writeUInt32LE(picture.length, 14);
  header.writeUInt32LE(ICO_HEADER_BYTES, 18);
  return Buffer.concat([header, picture]);
}
