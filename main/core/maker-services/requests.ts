/*
 * Connects the bridge's requests for servers, news and remote config with the functions that
 * answer them. Those that take an argument check it themselves.
 */
import { API } from '../../../bridge/api.ts';
import { serve } from '../bridge.ts';
import { fetchNews } from './news.ts';
import { fetchRemoteConfig } from './remote-config.ts';
import { fetchServer, fetchServers, trackAddressCopy } from './server-list.ts';

export function registerMakerServicesRequests(): void {
  serve(API.servers, {
    fetch: fetchServers,
    fetchOne: fetchServer,
    trackIpCopy: trackAddressCopy,
  });
  serve(API.news, { fetch: fetchNews });
  serve(API.remoteConfig, { fetch: fetchRemoteConfig });
}
