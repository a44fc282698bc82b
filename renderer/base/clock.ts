import { createSubscriber } from 'svelte/reactivity';

export interface Clock {
  /** Milliseconds since 1970. Components that read it are drawn again with every tick. */
  readonly now: number;
}

/** Ticks only while something on screen reads it. */
export function createClock(intervalMs: number): Clock {
  const observe = createSubscriber((tick) => {
    const timer = setInterval(tick, intervalMs);
    return () => clearInterval(timer);
  });
  return {
    get now(): number {
      observe();
      return Date.now();
    },
  };
}
