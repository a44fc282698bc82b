/*
 * Connects the bridge's server requests to the functions that list saved servers and ping a
 * server.
 */
import { API } from '../../../bridge/api.ts';
import { errorMessage } from '../../base/errors.ts';
import { serve } from '../../core/bridge.ts';
import { listInstanceServers } from './saved-servers.ts';
import { pingServer } from './server-ping.ts';

export function registerServerRequests(): void {
  serve(API.content.servers, {
    listForInstance: listInstanceServers,
    async status(address) {
      try {
        return { success: true, status: await pingServer(address) };
      } catch (error) {
        // A failed ping is an answer too: the caller gets its message instead of a rejection.
        return { success: false, error: errorMessage(error) };
      }
    },
  });
}
