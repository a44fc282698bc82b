import type { AccountType } from '../../../bridge/records/accounts.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { fetchWithRetry, type FetchOptions } from '../../base/network/fetch-with-retry.ts';
import { overHttps } from '../../base/network/hosts.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { toTextureAddress } from './texture-download.ts';

const log = createLogger('Accounts/Skins');

/** The skin service of the launcher's maker knows the launcher by this name. */
const OFFLINE_SKIN_USER_AGENT = 'tarnwick/3.2';
/** The status for a player that a service doesn't know. */
const NO_SUCH_PLAYER = 204;

/**
 * Returns the public profile of a player, or undefined if the service doesn't know the player. For
 * offline accounts, the skin service of the launcher's maker is asked. The uuid has no dashes.
 */
export async function fetchSessionProfile(
  uuid: string,
  accountType: AccountType,
  options: Pick<FetchOptions, 'cache'> = {},
): Promise<unknown> {
  if (accountType === 'microsoft') {
    return fetchProfile(`${endpointTable.MOJANG_SESSION_PROFILE_BASE}/${uuid}`, options);
  }
  const base = endpointTable.VEXMOOR_SESSION_PROFILE_BASE;
  if (!base) throw new Error('there is no service for the skins of offline accounts');
  return fetchProfile(`${base}/${uuid}.json`, {
    ...options,
    headers: { 'User-Agent': OFFLINE_SKIN_USER_AGENT },
  });
}

async function fetchProfile(address: string, options: FetchOptions): Promise<unknown> {
  const response = await fetchWithRetry(address, options);
  return response.status === NO_SUCH_PLAYER ? undefined : response.json();
}

interface SessionProfile {
  properties?: { name?: string; value?: unknown }[];
}

/** For Microsoft accounts, returns only addresses on the game vendor's own server. */
export function textureUrlFromProfile(
  profile: unknown,
  kind: 'SKIN' | 'CAPE',
  accountType: AccountType,
): string | undefined {
  const address = namedTexture(profile, kind) ?? '';
  const texture = toTextureAddress(address);
  if (texture || accountType === 'microsoft') return texture?.href;
  // The skin or cape of an offline account may be on any host.
  const url = URL.parse(address);
  return url ? overHttps(url.href) : undefined;
}

function namedTexture(profile: unknown, kind: 'SKIN' | 'CAPE'): string | undefined {
  const { properties } = (profile ?? {}) as SessionProfile;
  if (!Array.isArray(properties)) return undefined;
  const property = properties.find((each) => each?.name === 'textures') ?? properties[0];
  if (typeof property?.value !== 'string') return undefined;
  try {
    const { textures } = JSON.parse(Buffer.from(property.value, 'base64').toString());
    const url: unknown = textures?.[kind]?.url;
    return typeof url === 'string' && url !== '' ? url : undefined;
  } catch (error) {
    log.warn(`Failed to decode textures property: ${errorMessage(error)}`);
    return undefined;
  }
}
