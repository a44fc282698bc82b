import { isDeepStrictEqual } from 'node:util';
import type { Agent as HttpAgent, Dispatcher } from 'undici';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { service } from '../service.ts';
import { singleFlight } from '../single-flight.ts';
import { Agent, EnvHttpProxyAgent } from './http-client.ts';
import type { ProxySettings } from './proxy-settings.ts';
import { SecureDns } from './secure-dns.ts';

const log = createLogger('Net');

/** The shortest time between two searches for a proxy: on many systems, each starts a program. */
const LEAST_PAUSE_MS = 5000;

export interface WayOutOptions {
  /**
   * DNS-over-HTTPS addresses, the first choice first. The system looks up the host names that aren't
   * found there. Without these addresses, the system looks up every name.
   */
  secureDnsResolvers?: () => string[];
  /**
   * Finds the proxy that is set on this machine. Never fails: it returns `known` when the settings can't
   * be read. The first requests wait for the answer.
   */
  findProxy?: (known?: ProxySettings) => Promise<ProxySettings | undefined>;
  /**
   * Settles which certificates are trusted. Every request waits for that. Called only at the
   * first request: any earlier, it would delay the first window.
   */
  certificates?: () => Promise<void>;
}

/** The connections to the internet: direct, or through the proxy that is set on this machine. */
export class WayOut {
  readonly #connections: HttpAgent.Options;
  readonly #findProxy: NonNullable<WayOutOptions['findProxy']>;
  readonly #lookOnce = singleFlight<void>();
  #proxy: ProxySettings | undefined;
  #getDispatcher: () => Dispatcher | Promise<Dispatcher>;
  #lookedAt = -Infinity;

  constructor(options: WayOutOptions = {}) {
    const { secureDnsResolvers: resolvers, certificates } = options;
    this.#connections = resolvers
      ? { connect: { lookup: new SecureDns({ resolvers }).lookup } }
      : {};
    this.#findProxy = options.findProxy ?? (async () => undefined);
    const first = this.#findProxy();
    this.#getDispatcher = service(async () => {
      [this.#proxy] = await Promise.all([first, certificates?.()]);
      return this.#createDispatcher();
    });
  }

  /** To be called anew for each request: the proxy may have changed. */
  getDispatcher(): Dispatcher | Promise<Dispatcher> {
    return this.#getDispatcher();
  }

  /**
   * Looks for the proxy again after a failed request: the player may have switched one on or off.
   * Requests that are under way keep their connection.
   */
  lookAgain(): Promise<void> {
    return this.#lookOnce(async () => {
      if (performance.now() - this.#lookedAt < LEAST_PAUSE_MS) return;
      const found = await this.#findProxy(this.#proxy);
      this.#lookedAt = performance.now();
      if (isDeepStrictEqual(found, this.#proxy)) return;
      log.info('The proxy of this machine has changed');
      this.#proxy = found;
      this.#getDispatcher = service(() => this.#createDispatcher());
    });
  }

  #createDispatcher(): Dispatcher {
    if (!this.#proxy) return new Agent(this.#connections);
    try {
      const agent = new EnvHttpProxyAgent({ ...this.#connections, ...this.#proxy });
      log.info('Requests go through the proxy that is set on this machine');
      return agent;
    } catch (error) {
      log.warn('The proxy that is set on this machine can not be used:', errorMessage(error));
      return new Agent(this.#connections);
    }
  }
}
