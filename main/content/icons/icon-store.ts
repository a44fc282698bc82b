import { existsSync, readdirSync, readFileSync, rmdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { IconBytes } from '../../../bridge/records/instance-files.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeBytesAtomic } from '../../base/files/atomic.ts';
import { sha1Of } from '../../base/files/hash.ts';
import { removeFileSync } from '../../base/files/held-files.ts';
import { isSafeName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { ICON_STORE_DIR } from '../../core/paths.ts';
import { isHugeIcon } from './image-format.ts';
import {
  parseStoredIconUrl,
  storedIconMimeType,
  storedIconUrl,
  type IconExtension,
  type StoredIconRef,
} from './stored-icon-url.ts';

const log = createLogger('Content/Icons');

/** File extensions by the media type of a data URL. */
const EXTENSIONS: Readonly<Record<string, IconExtension>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/x-icon': 'ico',
  'image/vnd.microsoft.icon': 'ico',
  'image/svg+xml': 'svg',
};

/** Keeps pictures that players give their instances. Each instance has a folder with one file. */
export class IconStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = path.resolve(folder);
  }

  /**
   * The icon value that an instance's record should hold. A picture in a data URL, or one of
   * another instance, becomes a file of this instance; all else stays as it is.
   */
  externalizeIcon(instanceId: string, icon: string): string {
    if (!icon || !isSafeName(instanceId)) return icon;
    const picture = parseDataUrl(icon);
    if (picture) return this.#storePicture(instanceId, icon, picture);
    const ref = parseStoredIconUrl(icon);
    return ref && ref.instanceId !== instanceId ? this.#adopt(instanceId, icon, ref) : icon;
  }

  /** Null when the file would lie outside the store. */
  storedIconPath({ instanceId, filename }: StoredIconRef): string | null {
    const file = path.resolve(this.#folder, instanceId, filename);
    return file.startsWith(this.#folder + path.sep) ? file : null;
  }

  /** Null also for a huge icon, which an earlier version may have taken over from a modpack. */
  async readStoredIcon(url: string): Promise<IconBytes | null> {
    const ref = parseStoredIconUrl(url);
    const file = ref && this.storedIconPath(ref);
    if (!file) return null;
    try {
      const bytes = await readFile(file);
      if (isHugeIcon(bytes)) throw new Error('The icon has too many pixels');
      return { bytes, mimeType: storedIconMimeType(file) };
    } catch (error) {
      log.debug(`Failed to read ${url}:`, errorMessage(error));
      return null;
    }
  }

  removeStoredIcons(instanceId: string): void {
    if (!isSafeName(instanceId)) return;
    const folder = path.join(this.#folder, instanceId);
    if (!existsSync(folder)) return;
    try {
      for (const name of readdirSync(folder)) removeFileSync(path.join(folder, name));
      rmdirSync(folder);
    } catch (error) {
      log.warn(`Failed to remove stored icons for ${instanceId}:`, error);
    }
  }

  #storePicture(instanceId: string, icon: string, picture: Picture): string {
    const ref = { instanceId, filename: `${sha1Of(picture.bytes)}.${picture.extension}` };
    try {
      this.#replaceIcon(ref, picture.bytes);
      return storedIconUrl(ref);
    } catch (error) {
      log.warn(`Failed to store icon for ${instanceId}, keeping it inline:`, error);
      return icon;
    }
  }

  #adopt(instanceId: string, icon: string, ref: StoredIconRef): string {
    const source = this.storedIconPath(ref);
    if (!source || !existsSync(source)) return icon;
    const copy = { instanceId, filename: ref.filename };
    try {
      this.#replaceIcon(copy, readFileSync(source));
      return storedIconUrl(copy);
    } catch (error) {
      log.warn(`Failed to copy icon into ${instanceId}:`, error);
      return icon;
    }
  }

  /** The old picture is removed only when the new one is complete. */
  #replaceIcon({ instanceId, filename }: StoredIconRef, bytes: Buffer): void {
    const folder = path.join(this.#folder, instanceId);
    const file = path.join(folder, filename);
    if (!existsSync(file)) writeBytesAtomic(file, bytes);
    for (const other of readdirSync(folder)) {
      if (other === filename) continue;
      try {
        removeFileSync(path.join(folder, other));
      } catch (error) {
        // The old icon only takes up space, and the next change tries again to remove it.
        log.debug(`Failed to remove the old icon ${other}:`, errorMessage(error));
      }
    }
  }
}

export interface Picture {
  bytes: Buffer;
  extension: IconExtension;
}

/** The picture in a data URL; undefined for a type that the icon store doesn't accept. */
export function parseDataUrl(icon: string): Picture | undefined {
  if (!icon.startsWith('data:')) return undefined;
  const comma = icon.indexOf(',');
  const [type = '', ...parameters] = icon
    .slice('data:'.length, comma)
    .split(';')
    .map((part) => part.trim().toLowerCase());
  const extension = EXTENSIONS[type];
  if (comma < 0 || !extension || !parameters.includes('base64')) return undefined;
  const bytes = Buffer.from(icon.slice(comma + 1), 'base64');
  return bytes.length > 0 ? { bytes, extension } : undefined;
}

export const getIconStore = service(() => new IconStore(ICON_STORE_DIR));
