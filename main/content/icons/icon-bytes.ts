/*
 * Loads the bytes and media type of an icon, from the icon store or over HTTP. A failed download
 * or a body above the cap is logged and becomes null instead of an exception.
 */
import type { IconBytes } from '../../../bridge/records/instance-files.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { fetchWithRetry } from '../../base/network/fetch-with-retry.ts';
import { productUserAgent } from '../../core/user-agents.ts';
import { getIconStore } from './icon-store.ts';
import { sniffImageMimeType } from './image-format.ts';
import { isStoredIconUrl } from './stored-icon-url.ts';

const log = createLogger('Content/Icons');

const TIMEOUT_MS = 10_000;
const MAX_BYTES = 5 * 1024 * 1024;

/** The picture behind an instance's icon, stored or from the web; null when there is none. */
export async function fetchIconBytes(icon: unknown): Promise<IconBytes | null> {
  if (isStoredIconUrl(icon)) return getIconStore().readStoredIcon(icon);
  if (typeof icon !== 'string' || !/^https?:\/\//i.test(icon)) return null;
  try {
    const response = await fetchWithRetry(icon, {
      headers: { 'user-agent': productUserAgent(), accept: 'image/*' },
      timeoutMs: TIMEOUT_MS,
    });
    // A missing header counts as 0 and an unreadable one as NaN. Neither is above the cap, so the
    // limit while reading has to catch those bodies.
    const declared = Number(response.headers.get('content-length'));
    if (declared > MAX_BYTES) {
      log.warn(`Shortcut icon: ${icon} declared ${declared} bytes, exceeds cap`);
      await response.discard();
      return null;
    }
    const bytes = await response.bytesUpTo(MAX_BYTES);
    if (!bytes) {
      log.warn(`Shortcut icon: ${icon} exceeded ${MAX_BYTES}-byte cap`);
      return null;
    }
    // Cuts off parameters: "image/png; charset=x" becomes "image/png". If nothing is left, the
    // first bytes of the picture decide.
    const type = response.headers.get('content-type')?.split(';', 1)[0]?.trim();
    return { bytes, mimeType: type || sniffImageMimeType(bytes) };
  } catch (error) {
    log.warn(`Shortcut icon: failed to fetch ${icon}:`, errorMessage(error));
    return null;
  }
}
