/*
 * Reads the list of servers and the details of one, and reports when a server's address was
 * copied. The two reads log a failure and throw it on for the renderer, while the report swallows
 * its own, since the player's copying mustn't depend on it. Ids are checked before they become
 * part of an address.
 */
import type { ServerDetail, ServerList } from '../../../bridge/records/servers.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { toRendererError } from '../../base/network/fetch-error.ts';
import {
  fetchJson,
  fetchWithRetry,
  type FetchOptions,
} from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../endpoints.ts';
import { appSettings } from '../settings.ts';
import { addressOf } from './address.ts';

const log = createLogger('Servers');

const OPTIONS: FetchOptions = { timeoutMs: 8000, maxDelayMs: 4000, cache: 'no-cache' };

/** The public servers that are recommended to players. */
export async function fetchServers(): Promise<ServerList> {
  log.debug('Fetching servers list');
  try {
    const list = await fetchJson<ServerList>(addressOf('SERVERS_API_URL'), OPTIONS);
    // For the log only. The length of the list counts first, then the total the service states, so
    // a reply with neither is still returned.
    const count = list.servers?.length ?? list.total_servers ?? 'unknown';
    log.debug(`Fetched ${count} server(s)`);
    return list;
  } catch (error) {
    log.error('Failed to fetch servers:', errorMessage(error));
    throw toRendererError(error, 'Failed to fetch servers');
  }
}

export async function fetchServer(id: unknown): Promise<ServerDetail> {
  // Stands outside the `try`, so a wrong id is thrown as it is, neither logged nor converted like
  // a failed request.
  if (!isServerId(id)) throw new Error(`Invalid server id: ${String(id)}`);
  log.debug(`Fetching server detail ${id}`);
  try {
    return await fetchJson<ServerDetail>(`${addressOf('SERVER_API_BASE')}/${id}`, OPTIONS);
  } catch (error) {
    log.error(`Failed to fetch server detail ${id}:`, errorMessage(error));
    throw toRendererError(error, 'Failed to fetch server detail');
  }
}

/** Reports that a player copied a server's address, unless they refuse usage data. Never fails. */
export async function trackAddressCopy(id: unknown): Promise<void> {
  // Unlike `fetchServer`, this only warns: the caller has nothing to handle.
  if (!isServerId(id)) {
    log.warn(`Ignoring ip-copy track for invalid server id: ${String(id)}`);
    return;
  }
  // The report needs no consent: builds without analytics never ask for it. But a refusal counts.
  if (!endpointTable.SERVER_API_BASE || appSettings.disableAnalytics) return;
  try {
    // Reads the table directly because the check above has already dealt with a missing address,
    // for which `addressOf` would throw.
    const response = await fetchWithRetry(`${endpointTable.SERVER_API_BASE}/${id}/ip-copy`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-requested-with': 'XMLHttpRequest' },
      body: JSON.stringify({ source: 'launcher' }),
      timeoutMs: 5000,
      maxAttempts: 2,
      maxDelayMs: 2000,
    });
    // The reply's content isn't used. Discarding it inside the `try` means that a failure here is
    // swallowed too.
    await response.discard();
  } catch (error) {
    log.debug(`Failed to record server ip-copy ${id}:`, errorMessage(error));
  }
}

/**
 * `Number.isInteger` is false for anything but a number, so '7', NaN and 1.5 fail, and the
 * comparison rules out 0 and below.
 */
function isServerId(id: unknown): id is number {
  return Number.isInteger(id) && (id as number) > 0;
}
