import { systemClock, type Clock } from '../../base/clock.ts';
import { service } from '../../base/service.ts';

const MINUTE_MS = 60_000;
const MAX_ENTRIES = 500;

/** How long the platforms' answers are good for, in milliseconds. */
export const API_CACHE_TTL = {
  SEARCH: 5 * MINUTE_MS,
  PROJECT: 30 * MINUTE_MS,
  /** Lists of versions, and single ones. */
  VERSIONS: 15 * MINUTE_MS,
  CATEGORIES: 24 * 60 * MINUTE_MS,
} as const;

interface CacheEntry {
  data: unknown;
  storedAt: number;
  lifetimeMs: number;
}

/** A cache of answers that expire. When it is full, the oldest answer is removed. */
export class TtlCache {
  readonly #entries = new Map<string, CacheEntry>();
  readonly #clock: Clock;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  /** The type isn't checked: the caller must know what is stored under the key. */
  get<T>(key: string): T | null {
    const entry = this.#entries.get(key);
    if (!entry) return null;
    const age = this.#clock.now() - entry.storedAt;
    // The clock may have been set back since.
    if (age >= 0 && age <= entry.lifetimeMs) return entry.data as T;
    this.#entries.delete(key);
    return null;
  }

  set(key: string, data: unknown, lifetimeMs: number): void {
    if (this.#entries.size >= MAX_ENTRIES) {
      const [oldest] = this.#entries.keys();
      if (oldest !== undefined) this.#entries.delete(oldest);
    }
    this.#entries.set(key, { data, storedAt: this.#clock.now(), lifetimeMs });
  }

  /** Returns the stored answer, or else asks for a new one. Null is returned, but not stored. */
  async getOrAsk<T>(
    key: string,
    lifetimeMs: number,
    ask: () => Promise<T>,
    { bypassCache = false } = {},
  ): Promise<T> {
    const known = bypassCache ? null : this.get<T>(key);
    if (known !== null) return known;
    const answer = await ask();
    if (answer !== null) this.set(key, answer, lifetimeMs);
    return answer;
  }

  invalidate(key: string): void {
    this.#entries.delete(key);
  }

  invalidatePrefix(prefix: string): void {
    for (const key of this.#entries.keys()) {
      if (key.startsWith(prefix)) this.#entries.delete(key);
    }
  }

  clear(): void {
    this.#entries.clear();
  }
}

/** Shared by the clients of both platforms. */
export const getApiResponseCache = service(() => new TtlCache());
