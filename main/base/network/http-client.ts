import { createRequire } from 'node:module';
import type Undici from 'undici';
import type { Dispatcher } from 'undici';

// The package's own entry also loads a browser's way to fetch, web sockets, caches and stand-ins for
// tests: twice the memory, and a tenth of a second at each start. These files may move with any
// version: when a new one doesn't start, look at what its `index.js` loads, and does with it.
const load = createRequire(import.meta.url);
// As that entry does it: the package's dispatchers rely on it among themselves.
Object.assign(
  (load('undici/lib/dispatcher/dispatcher.js') as typeof Dispatcher).prototype,
  load('undici/lib/api/index.js'),
);

export const Agent = load('undici/lib/dispatcher/agent.js') as typeof Undici.Agent;

export const EnvHttpProxyAgent = load(
  'undici/lib/dispatcher/env-http-proxy-agent.js',
) as typeof Undici.EnvHttpProxyAgent;

/** One request, without any redirect. */
export function request(
  { origin, pathname, search }: URL,
  { dispatcher, ...options }: Omit<Dispatcher.RequestOptions, 'path'> & { dispatcher: Dispatcher },
): Promise<Dispatcher.ResponseData> {
  return dispatcher.request({ ...options, origin, path: pathname + search });
}
