import { setDefaultResultOrder } from 'node:dns';
import { createRequire } from 'node:module';
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import tls from 'node:tls';
import type Undici from 'undici';
import type { Dispatcher } from 'undici';

// Changes three defaults for the whole process: they suit servers, but not players at home.

// While files download, connecting can take longer than the usual 250 ms, after which an address is given up.
setDefaultAutoSelectFamilyAttemptTimeout(1500);
// IPv4 first: where IPv6 doesn't work, each connection would otherwise lose 1.5 seconds.
setDefaultResultOrder('ipv4first');
// The usual list also offers a key against quantum computers. The first message then takes two packets, and
// some routers, VPNs and virus scanners drop such messages.
tls.DEFAULT_ECDH_CURVE = 'X25519:P-256:P-384:P-521';

// The main file of `undici` also loads `fetch`, web sockets, caches and mocks for tests: twice the
// memory, and a tenth of a second at each start. A new version may move the files that are loaded
// here. Its `index.js` then shows where they are, and what it does with them.
const load = createRequire(import.meta.url);
// Gives all dispatchers their methods, such as `request` and `connect`, as that `index.js` does.
Object.assign(
  (load('undici/lib/dispatcher/dispatcher.js') as typeof Dispatcher).prototype,
  load('undici/lib/api/index.js'),
);

export const Agent = load('undici/lib/dispatcher/agent.js') as typeof Undici.Agent;

export const EnvHttpProxyAgent = load(
  'undici/lib/dispatcher/env-http-proxy-agent.js',
) as typeof Undici.EnvHttpProxyAgent;

/** Sends one request. Redirects aren't followed. */
export function request(
  { origin, pathname, search }: URL,
  { dispatcher, ...options }: Omit<Dispatcher.RequestOptions, 'path'> & { dispatcher: Dispatcher },
): Promise<Dispatcher.ResponseData> {
  return dispatcher.request({ ...options, origin, path: pathname + search });
}
