import { vi } from 'vitest';

/** Waits until a check passes. The limit is long enough for busy machines. */
export function until<T>(check: () => T | Promise<T>): Promise<T> {
  return vi.waitFor(check, { timeout: 20_000, interval: 10 });
}
