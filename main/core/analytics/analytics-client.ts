import type { AppSettings } from '../../../bridge/records/settings.ts';
import type { CancelTimer, Clock } from '../../base/clock.ts';
import { fetchWithRetry } from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../endpoints.ts';
import { isAnalyticsName, type AnalyticsParams } from './analytics-params.ts';

const BATCH_SIZE = 25;
const FLUSH_DELAY_MS = 5000;
const HEARTBEAT_MS = 60_000;

export interface AnalyticsOptions {
  /** The analytics service issues this id and the secret. If either is empty, nothing is sent. */
  measurementId: string;
  apiSecret: string;
  /** Read at every event: the player can change their mind at any time. */
  settings: Readonly<Pick<AppSettings, 'analyticsConsentChosen' | 'disableAnalytics'>>;
  clock: Clock;
}

/** Sends usage events in batches, for players who agreed. Keeps nothing on disk. */
export class AnalyticsClient {
  readonly #options: AnalyticsOptions;
  readonly #sessionId: string;
  #clientId: string | undefined;
  #defaultParams: AnalyticsParams = {};
  #queue: { name: string; params: AnalyticsParams }[] = [];
  #cancelFlush: CancelTimer | undefined;
  #cancelHeartbeat: CancelTimer | undefined;

  constructor(options: AnalyticsOptions) {
    this.#options = options;
    this.#sessionId = String(options.clock.now());
  }

  get isConfigured(): boolean {
    return this.#options.measurementId !== '' && this.#options.apiSecret !== '';
  }

  /** Begins to gather events, and to tell every minute that the program still runs. */
  start(clientId: string, defaultParams: AnalyticsParams): void {
    if (!this.isConfigured || this.#clientId !== undefined) return;
    this.#clientId = clientId;
    this.#defaultParams = defaultParams;
    this.#cancelHeartbeat = this.#options.clock.every(HEARTBEAT_MS, () =>
      this.track('session_active', { engagement_time_msec: HEARTBEAT_MS }),
    );
  }

  /** Sends a last batch without waiting for the answer: the program ends now. */
  stop(): void {
    this.#cancelHeartbeat?.();
    void this.flush();
  }

  track(name: string, params: AnalyticsParams = {}): void {
    const { analyticsConsentChosen, disableAnalytics } = this.#options.settings;
    if (this.#clientId === undefined || !analyticsConsentChosen || disableAnalytics) return;
    if (!isAnalyticsName(name)) return;
    const session = { session_id: this.#sessionId, engagement_time_msec: 100 };
    this.#queue.push({ name, params: { ...this.#defaultParams, ...session, ...params } });
    if (this.#queue.length >= BATCH_SIZE) void this.flush();
    else this.#flushSoon();
  }

  setOptOut(isOut: boolean): void {
    if (!isOut) return;
    this.#queue = [];
    this.#stopFlushTimer();
  }

  /** Sends one batch. A failure loses it. */
  async flush(): Promise<void> {
    this.#stopFlushTimer();
    if (this.#queue.length === 0) return;
    const events = this.#queue.splice(0, BATCH_SIZE);
    const { measurementId, apiSecret } = this.#options;
    const query = new URLSearchParams({ measurement_id: measurementId, api_secret: apiSecret });
    if (this.#queue.length > 0) this.#flushSoon();
    try {
      const response = await fetchWithRetry(`${endpointTable.ANALYTICS_ENDPOINT}?${query}`, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ client_id: this.#clientId, events }),
        timeoutMs: 4000,
        maxAttempts: 2,
        // Keeps the address out of the log: it contains the secret.
        silent: true,
      });
      await response.discard();
    } catch {
      // Usage figures are worth neither a second try later nor a line in the log.
    }
  }

  #flushSoon(): void {
    this.#cancelFlush ??= this.#options.clock.after(FLUSH_DELAY_MS, () => void this.flush());
  }

  #stopFlushTimer(): void {
    this.#cancelFlush?.();
    this.#cancelFlush = undefined;
  }
}
