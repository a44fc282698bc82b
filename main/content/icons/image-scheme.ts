/*
 * Answers the pages' requests for pictures. The address prefix picks the path: "remote" addresses
 * go to the remote image cache, and every other address is treated as a stored icon. On both
 * paths, an address that doesn't parse gives 403, a picture that can't be had gives 404, and
 * anything that throws ends as 500.
 */
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import type { SchemeResponse } from '../../platform/platform.ts';
import { getIconStore, type IconStore } from './icon-store.ts';
import { sniffImageMimeType } from './image-format.ts';
import { getRemoteImages, parseRemoteImageUrl, type RemoteImages } from './remote-images.ts';
import { IMAGE_SCHEME, parseStoredIconUrl } from './stored-icon-url.ts';

const log = createLogger('Content/Images');

const FORBIDDEN: SchemeResponse = { status: 403, body: 'Forbidden' };
const NOT_FOUND: SchemeResponse = { status: 404, body: 'Not found' };

/** Serves the icons of instances and remote images to the pages. */
export function handleImageScheme(): void {
  const stores = { icons: getIconStore(), images: getRemoteImages() };
  getPlatform().windows.handleScheme(IMAGE_SCHEME, (url) => answerImageRequest(url, stores));
}

export async function answerImageRequest(
  url: string,
  { icons, images }: { icons: IconStore; images: RemoteImages },
): Promise<SchemeResponse> {
  // Both calls are awaited inside the `try`: if the promise were returned as it is, a rejection
  // would bypass the `catch` and no 500 would be sent.
  try {
    return url.startsWith(`${IMAGE_SCHEME}://remote/`)
      ? await answerRemoteImage(url, images)
      : await answerStoredIcon(url, icons);
  } catch (error) {
    log.error(`${IMAGE_SCHEME} handler failed`, error);
    return { status: 500, body: 'Error' };
  }
}

async function answerRemoteImage(url: string, images: RemoteImages): Promise<SchemeResponse> {
  const request = parseRemoteImageUrl(url);
  if (!request) return FORBIDDEN;
  const body = await images.getRemoteImage(request);
  if (!body) return NOT_FOUND;
  // The cache hands back bare bytes, so the type is read from them. A page may reuse the answer
  // for an hour.
  return {
    status: 200,
    headers: { 'content-type': sniffImageMimeType(body), 'cache-control': 'max-age=3600' },
    body,
  };
}

async function answerStoredIcon(url: string, icons: IconStore): Promise<SchemeResponse> {
  const ref = parseStoredIconUrl(url);
  // A reference without a path in the store is refused before anything is read, which leaves 404
  // for an icon that has a path but can't be read.
  if (!ref || !icons.storedIconPath(ref)) return FORBIDDEN;
  const icon = await icons.readStoredIcon(url);
  if (!icon) return NOT_FOUND;
  return { status: 200, headers: { 'content-type': icon.mimeType }, body: icon.bytes };
}
