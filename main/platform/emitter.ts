import type { Unsubscribe } from './platform.ts';

type AnyListener = (...args: never[]) => void;

/** Listeners of named events, called in the order in which they were added. */
export class Emitter<Events extends Record<keyof Events, AnyListener>> {
  readonly #listeners = new Map<keyof Events, Set<{ call: AnyListener }>>();

  on<E extends keyof Events>(event: E, listener: Events[E]): Unsubscribe {
    // Each subscription has its own object, so that the same listener can be added twice.
    const entry = { call: listener as AnyListener };
    const all = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, all.add(entry));
    return () => void all.delete(entry);
  }

  emit<E extends keyof Events>(event: E, ...args: Parameters<Events[E]>): void {
    for (const { call } of this.#listeners.get(event) ?? []) {
      try {
        call(...(args as never[]));
      } catch (error) {
        // One listener's error must not stop the others, nor the caller, which may be about to end
        // the program. So the error goes to the handler of uncaught errors.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}
