import { vi } from 'vitest';

/** Waits until a check passes. The limit only ends one that never will, also on a busy machine. */
export function until<T>(check: () => T | Promise<T>): Promise<T> {
  return vi.waitFor(check, { timeout: 20_000, interval: 10 });
}
