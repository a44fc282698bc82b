import { untrack } from 'svelte';
import { errorMessage } from '../../../bridge/error-message.ts';
import { isFresh } from '../../../bridge/is-fresh.ts';
import { MISSING_SERVICE_TEXT } from '../../../bridge/missing-service.ts';
import { networkStatusStore } from './network-status-store.svelte.ts';

const RETRY_FACTOR = 2;
const JITTER = 0.25;
const MIN_RETRY_DELAY_MS = 500;

const ASYNC_RESOURCE_DEFAULTS = {
  ttlMs: 300_000,
  maxAutoRetries: 0,
  baseRetryDelayMs: 2000,
  maxRetryDelayMs: 60_000,
  autoRetryOnOnline: true,
  name: 'resource',
};

export interface AsyncResourceOptions<Data> {
  fetch: (signal: AbortSignal) => Promise<Data>;
  /** How long loaded data counts as fresh; 0: never. */
  ttlMs?: number;
  maxAutoRetries?: number;
  /** The wait before the first retry. It doubles with every further retry. */
  baseRetryDelayMs?: number;
  maxRetryDelayMs?: number;
  autoRetryOnOnline?: boolean;
  /** Names the resource in the log when a request fails. */
  name?: string;
}

export type ErrorKind = 'fatal' | 'retryable';

/** Trying again doesn't help if the request was refused, or if there were too many requests. */
function classifyErrorKind(error: string): ErrorKind {
  return /^(http-4xx|rate-limited)[:\s]/i.test(error) ? 'fatal' : 'retryable';
}

export function createAsyncResource<Data>(
  options: AsyncResourceOptions<Data>,
): AsyncResource<Data> {
  return new AsyncResource(options);
}

/** Remote data that is kept for a while. Its fields are reactive, and no failure is thrown. */
export class AsyncResource<Data> {
  #options: Required<AsyncResourceOptions<Data>>;
  #data = $state.raw<Data | null>(null);
  #isLoading = $state(false);
  #error = $state<string | null>(null);
  #hasService = $state(true);
  #lastFetched = $state<number | null>(null);
  #retries = 0;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;
  #request = new AbortController();

  constructor(options: AsyncResourceOptions<Data>) {
    this.#options = { ...ASYNC_RESOURCE_DEFAULTS, ...options };
    if (this.#options.autoRetryOnOnline) {
      networkStatusStore.onReconnect(() => {
        if (this.#error !== null) this.retryNow();
      });
    }
  }

  /** The last data that was loaded. A failure doesn't clear it. */
  get data(): Data | null {
    return this.#data;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  get error(): string | null {
    return this.#error;
  }

  get errorKind(): ErrorKind | null {
    return this.#error === null ? null : classifyErrorKind(this.#error);
  }

  /** False if a request failed because this build has no address to load the data from. */
  get hasService(): boolean {
    return this.#hasService;
  }

  /** Milliseconds since 1970. */
  get lastFetched(): number | null {
    return this.#lastFetched;
  }

  /** Does nothing during a request. With `force`, also replaces data that is still fresh. */
  load({ force } = { force: false }): Promise<void> {
    // Without `untrack`, an effect that calls `load` would run again after each failure.
    return untrack(() => this.#load(force));
  }

  /** Starts over at once, also in the middle of a request. */
  retryNow(): void {
    untrack(() => {
      this.#cancel();
      void this.#load(true);
    });
  }

  reset(): void {
    this.#cancel();
    this.#data = null;
    this.#error = null;
    this.#lastFetched = null;
  }

  /** Puts data in as if it had been fetched; null clears it. */
  setData(data: Data | null): void {
    this.#data = data;
    if (data === null) return;
    this.#lastFetched = Date.now();
    this.#error = null;
  }

  async #load(force: boolean): Promise<void> {
    if (this.#isLoading || (!force && this.#isFresh())) return;
    clearTimeout(this.#retryTimer);
    const request = new AbortController();
    this.#request = request;
    this.#isLoading = true;
    this.#error = null;
    try {
      const data = await this.#options.fetch(request.signal);
      if (request.signal.aborted) return;
      this.#data = data;
      this.#lastFetched = Date.now();
      this.#retries = 0;
      this.#isLoading = false;
    } catch (error) {
      if (request.signal.aborted) return;
      this.#isLoading = false;
      this.#error = errorMessage(error);
      this.#hasService = !this.#error.endsWith(MISSING_SERVICE_TEXT);
      if (!this.#hasService) return;
      if (this.errorKind === 'retryable') this.#scheduleRetry();
      console.warn(`[asyncResource:${this.#options.name}]`, this.#error);
    }
  }

  #isFresh(): boolean {
    const { ttlMs } = this.#options;
    if (this.#data === null || this.#lastFetched === null || ttlMs <= 0) return false;
    return isFresh(this.#lastFetched, ttlMs);
  }

  #cancel(): void {
    clearTimeout(this.#retryTimer);
    this.#request.abort();
    this.#isLoading = false;
    this.#retries = 0;
  }

  #scheduleRetry(): void {
    const { maxAutoRetries, baseRetryDelayMs, maxRetryDelayMs } = this.#options;
    if (this.#retries >= maxAutoRetries) return;
    const delay = Math.min(baseRetryDelayMs * RETRY_FACTOR ** this.#retries, maxRetryDelayMs);
    this.#retries++;
    const jitter = delay * JITTER * (Math.random() * 2 - 1);
    this.#retryTimer = setTimeout(
      () => void this.load({ force: true }),
      Math.max(MIN_RETRY_DELAY_MS, delay + jitter),
    );
  }
}
