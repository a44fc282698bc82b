import { readZipEntry } from '../../base/files/zip-read.ts';
import { sniffImageMimeType, toDataUrl } from '../icons/image-format.ts';
import type { TarnpackManifest } from './tarnpack-manifest.ts';

const MAX_BYTES = 5 * 1024 * 1024;

/** Returns the icon as instances store it: a data URL, a web address or a built-in icon's name. */
export async function readTarnpackIcon(
  file: string,
  { icon }: TarnpackManifest,
): Promise<string | undefined> {
  if (icon?.kind !== 'file') return namedIcon(icon?.value);
  const bytes = await readZipEntry(file, icon.value, { maxBytes: MAX_BYTES });
  if (!bytes) return undefined;
  const type = sniffImageMimeType(bytes);
  return type.startsWith('image/') ? toDataUrl(type, bytes) : undefined;
}

/**
 * Returns the icon that a pack names if it is a web address or a built-in icon. Data URLs are
 * refused: an SVG or a huge picture in one could keep every window busy for ever.
 */
export function namedIcon(icon: unknown): string | undefined {
  const isName = typeof icon === 'string' && /^(?:https?:\/\/|[\w-]+$)/i.test(icon);
  return isName ? icon : undefined;
}
