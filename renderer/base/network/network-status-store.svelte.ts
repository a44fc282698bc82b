import { api } from '../api.ts';

/** Whether the machine has a network, as the browser sees it; no server is asked. */
class NetworkStatusStore {
  #online = $state(api.net.isOnline());
  #reconnectListeners = new Set<() => void>();

  constructor() {
    api.net.onStatusChange((online) => {
      const isBack = online && !this.#online;
      this.#online = online;
      if (isBack) for (const listener of this.#reconnectListeners) listener();
    });
  }

  get online(): boolean {
    return this.#online;
  }

  get isOffline(): boolean {
    return !this.#online;
  }

  /** Calls back when the machine is online again. Returns the function that stops listening. */
  onReconnect(listener: () => void): () => void {
    this.#reconnectListeners.add(listener);
    return () => void this.#reconnectListeners.delete(listener);
  }
}

export const networkStatusStore = new NetworkStatusStore();
