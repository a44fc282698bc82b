/** Values by key that are made anew once they are older than their lifetime. */
export class Remembered<T> {
  readonly #lifetimeMs: number;
  readonly #now: () => number;
  readonly #values = new Map<string, { value: T; until: number }>();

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
    if (!refresh && known && this.#now() < known.until) return known.value;
    const value = await make();
    this.#values.set(key, { value, until: this.#now() + this.#lifetimeMs });
    return value;
  }

  clear(): void {
    this.#values.clear();
  }
}
