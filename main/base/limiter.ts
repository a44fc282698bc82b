export type Limiter = <T>(task: () => Promise<T>) => Promise<T>;

/** Runs the tasks handed to it in their order, at most `max` at the same time (a semaphore). */
export function createLimiter(max: number): Limiter {
  const waiting: (() => void)[] = [];
  let running = 0;

  return async (task) => {
    if (running < max) running++;
    // A task that ends hands its place over, so that no newer one slips in between.
    else await new Promise<void>((start) => waiting.push(start));
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  };
}
