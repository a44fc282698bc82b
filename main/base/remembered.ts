import { isFresh } from '../../bridge/is-fresh.ts';

/** Values by key that are made anew once they are older than their lifetime. */
export class Remembered<T> {
  readonly #lifetimeMs: number;
  readonly #now: () => number;
  readonly #values = new Map<string, { value: T; madeAt: number }>();

  constructor(lifetimeMs: number, now: () => number) {
    this.#lifetimeMs = lifetimeMs;
    this.#now = now;
  }

  /** With `refresh` the value is made anew in any case. A failure leaves what was there. */
  async get(
    key: string,
    { refresh = false }: { refresh?: boolean } = {},
    make: () => Promise<T>,
  ): Promise<T> {
    const known = this.#values.get(key);
    if (!refresh && known && isFresh(known.madeAt, this.#lifetimeMs, this.#now()))
      return known.value;
    const value = await make();
    this.#values.set(key, { value, madeAt: this.#now() });
    return value;
  }

  clear(): void {
    this.#values.clear();
  }
}
