import type { ServerEntry } from '../../../bridge/records/servers.ts';

class ServersStore {
  #servers = $state.raw<readonly ServerEntry[]>([]);

  /** Empty until the list has been loaded. */
  get servers(): readonly ServerEntry[] {
    return this.#servers;
  }
}

export const serversStore = new ServersStore();
