import type { ServerDetail } from '../../../bridge/records/servers.ts';

class ServerDetailStore {
  /** What was loaded before; never starts a request. */
  data(_serverId: number): ServerDetail | undefined {
    return undefined;
  }
}

export const serverDetailStore = new ServerDetailStore();
