export type Limiter = <T>(task: () => Promise<T>) => Promise<T>;

/** Runs the tasks handed to it in their order, at most `max` at the same time (a semaphore). */
export function createLimiter(max: number): Limiter {
  const arriving: (() => void)[] = [];
  /** The last one is next: taking the first of a long list would move all others each time. */
  let leaving: (() => void)[] = [];
  let running = 0;

  return async (task) => {
    if (running < max) running++;
    // A task that ends hands its place over, so that no newer one slips in between.
    else await new Promise<void>((start) => arriving.push(start));
    try {
      return await task();
    } finally {
      if (leaving.length === 0) leaving = arriving.splice(0).toReversed();
      const next = leaving.pop();
      if (next) next();
      else running--;
    }
  };
}
