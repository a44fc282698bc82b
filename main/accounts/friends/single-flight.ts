/** Makes callers that ask while an answer is on its way share that answer. */
export function singleFlight<T>(): (start: () => Promise<T>) => Promise<T> {
  let running: Promise<T> | undefined;
  return (start) =>
    (running ??= start().finally(() => {
      running = undefined;
    }));
}
