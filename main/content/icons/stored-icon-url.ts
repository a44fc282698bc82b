import { isSafeName } from '../../base/files/names.ts';

/** Pages load stored icons and remote images by addresses of this scheme. */
export const IMAGE_SCHEME = 'quenfall-icon';

const STORED_ICONS = `${IMAGE_SCHEME}://icons/`;

const MIME_TYPES = {
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  svg: 'image/svg+xml',
} as const;

export type IconExtension = keyof typeof MIME_TYPES;

const FILENAME = new RegExp(`^[0-9a-f]{40}\\.(?:${Object.keys(MIME_TYPES).join('|')})$`);

export interface StoredIconRef {
  instanceId: string;
  /** SHA-1 of the picture, and its type. */
  filename: string;
}

export function isStoredIconUrl(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith(STORED_ICONS);
}

/** Null unless the address can name a file of the icon store. */
export function parseStoredIconUrl(url: unknown): StoredIconRef | null {
  if (!isStoredIconUrl(url)) return null;
  const parts = url.slice(STORED_ICONS.length).split('/');
  if (parts.length !== 2) return null;
  try {
    const [instanceId = '', filename = ''] = parts.map(decodeURIComponent);
    return isSafeName(instanceId) && FILENAME.test(filename) ? { instanceId, filename } : null;
  } catch {
    // A percent sign that encodes nothing.
    return null;
  }
}

export function storedIconUrl({ instanceId, filename }: StoredIconRef): string {
  return `${STORED_ICONS}${encodeURIComponent(instanceId)}/${filename}`;
}

export function storedIconMimeType(filename: string): string {
  const extension = filename.slice(filename.lastIndexOf('.') + 1);
  return (MIME_TYPES as Record<string, string>)[extension] ?? 'application/octet-stream';
}
