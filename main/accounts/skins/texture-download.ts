import { errorMessage } from '../../base/errors.ts';
import { isPng } from '../../base/files/png.ts';
import { createLogger } from '../../base/log.ts';
import { plainFetch } from '../../base/network/net-fetch.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { REQUEST_TIMEOUT_MS } from '../signin/service-request.ts';

const log = createLogger('Accounts/Appearance');

/** Downloads a skin or cape. Null on failure, or if it isn't on the game vendor's server. */
export async function fetchTexture(address: string): Promise<Uint8Array | null> {
  const url = toTextureAddress(address);
  if (!url) return null;
  try {
    const response = await plainFetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
    const bytes = await response.bytes();
    // A network filter, such as a school's, may answer with a web page instead.
    if (response.ok && isPng(bytes)) return bytes;
    log.debug(`Texture ${url.pathname} -> ${response.status}`);
  } catch (error) {
    log.debug(`Texture ${url.pathname} could not be fetched:`, errorMessage(error));
  }
  return null;
}

/** Turns the http address in a profile into https. Undefined for any host but the vendor's. */
export function toTextureAddress(address: string): URL | undefined {
  const url = URL.parse(address);
  const server = new URL(endpointTable.MINECRAFT_TEXTURES_BASE);
  if (url?.host !== server.host) return undefined;
  url.protocol = server.protocol;
  return url;
}
