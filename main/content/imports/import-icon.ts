import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPlainName } from '../../base/files/names.ts';
import { toDataUrl } from '../icons/image-format.ts';

/** Larger pictures are left out. */
export const MAX_ICON_BYTES = 1024 * 1024;

const MIME_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
};

export function imageMimeType(name: string): string | undefined {
  return MIME_TYPES[path.extname(name).toLowerCase()];
}

/** Returns undefined if the file isn't a picture, is too large or can't be read. */
export async function imageFileToDataUrl(file: string | undefined): Promise<string | undefined> {
  const type = file && imageMimeType(file);
  if (!type) return undefined;
  try {
    if ((await stat(file)).size > MAX_ICON_BYTES) return undefined;
    return toDataUrl(type, await readFile(file));
  } catch {
    // Missing, or not ours to read.
    return undefined;
  }
}

/** The picture in `folder` that the icon key names, or else its "icon.png". */
export async function findInstanceIcon(
  folder: string,
  iconKey: string | undefined,
): Promise<string | undefined> {
  const names = [...(iconKey && isPlainName(iconKey) ? iconNames(iconKey) : []), 'icon.png'];
  const files = names.map((name) => path.join(folder, name));
  return imageFileToDataUrl(files.find((file) => existsSync(file)));
}

function iconNames(key: string): string[] {
  return [key, ...Object.keys(MIME_TYPES).map((extension) => key + extension)];
}
