import { getIconStore, parseDataUrl } from '../../content/icons/icon-store.ts';
import { isStoredIconUrl, parseStoredIconUrl } from '../../content/icons/stored-icon-url.ts';
import type { PackIcon } from '../../content/packs/tarnpack-manifest.ts';
import { log } from './modpack.ts';

/** Pictures that every reader of a pack can show. */
const EMBEDDED = new Set(['png', 'jpg', 'webp', 'gif']);

export interface ExportedIcon {
  icon: PackIcon;
  /** The picture's content if it is stored in the pack, as the file that `icon.value` names. */
  bytes?: Buffer;
}

/** Returns an instance's icon as a pack stores it; undefined if the icon can't be stored. */
export async function exportIcon(icon: string | undefined): Promise<ExportedIcon | undefined> {
  if (!icon) return undefined;
  if (icon.startsWith('data:') || isStoredIconUrl(icon)) {
    const { bytes, extension = '' } = (await readPicture(icon)) ?? {};
    if (!bytes || !EMBEDDED.has(extension)) {
      log.warn('Skipping unsupported instance icon:', icon.slice(0, 40));
      return undefined;
    }
    return { icon: { kind: 'file', value: `icon.${extension}` }, bytes };
  }
  const kind = /^https?:/i.test(icon) ? 'url' : 'builtin';
  return { icon: { kind, value: icon } };
}

async function readPicture(
  icon: string,
): Promise<{ bytes: Buffer; extension: string } | undefined> {
  if (!isStoredIconUrl(icon)) return parseDataUrl(icon);
  const extension = parseStoredIconUrl(icon)?.filename.split('.')[1];
  const bytes = (await getIconStore().readStoredIcon(icon))?.bytes;
  return extension && bytes ? { bytes: Buffer.from(bytes), extension } : undefined;
}
