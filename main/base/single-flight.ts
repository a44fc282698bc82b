/** Calls with the same key share one result while it is on its way: only the first one runs `start`. */
export function singleFlight<T>(): (start: () => Promise<T>, key?: string) => Promise<T> {
  const running = new Map<string, Promise<T>>();
  return (start, key = '') => {
    const known = running.get(key);
    if (known) return known;
    const flight = start().finally(() => running.delete(key));
    running.set(key, flight);
    return flight;
  };
}
