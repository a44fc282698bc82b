/*
 * Fetches the remote config in at most two attempts, logs a failure and passes it on as an error
 * made for the renderer.
 */
import type { RemoteConfig } from '../../../bridge/records/news.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { toRendererError } from '../../base/network/fetch-error.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { addressOf } from './address.ts';

const log = createLogger('RemoteConfig');

/** Fetches the start page's settings, which the launcher's maker publishes. */
export async function fetchRemoteConfig(): Promise<RemoteConfig> {
  log.debug('Fetching remote config');
  try {
    const options = { timeoutMs: 5000, maxAttempts: 2, maxDelayMs: 4000 };
    // The `await` matters: without it a rejected request would skip the `catch` below, and with it
    // the log line and the conversion.
    return await fetchJson<RemoteConfig>(addressOf('REMOTE_CONFIG_API_URL'), options);
  } catch (error) {
    log.error('Failed to fetch remote config:', errorMessage(error));
    throw toRendererError(error, 'Failed to fetch remote config');
  }
}
