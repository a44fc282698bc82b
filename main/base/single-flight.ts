/** Callers that ask for the same, by its key, while an answer is on its way share that answer. */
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
