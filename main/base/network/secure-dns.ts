import { lookup as systemLookup, type LookupAddress, type LookupOptions } from 'node:dns';
import type { LookupFunction } from 'node:net';
import { errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { singleFlight } from '../single-flight.ts';
import { decodeAnswer, encodeQuestion, type AddressFamily, type DnsAnswer } from './dns-message.ts';
import { isLoopbackHost } from './hosts.ts';
import { Agent, request } from './http-client.ts';

const log = createLogger('Net');

/** Names that only the own machine or network can know. */
const LOCAL_ENDINGS = ['.local', '.lan', '.home', '.internal', '.home.arpa', '.test', '.invalid'];

const QUESTION_TIMEOUT_MS = 1500;
/** How long the resolvers are left alone after none of them has answered. */
const PAUSE_MS = 60_000;
const LONGEST_KEPT_MS = 300_000;
const MOST_KEPT = 500;

export interface SecureDnsOptions {
  /** DNS-over-HTTPS addresses, the first choice first. */
  resolvers: () => string[];
  fallback?: typeof systemLookup;
  now?: () => number;
}

/**
 * Looks host names up over HTTPS, and asks the system when that gives nothing: behind some
 * networks no outside resolver can be reached, or a name is only known inside.
 */
export class SecureDns {
  readonly #resolvers: () => string[];
  readonly #fallback: typeof systemLookup;
  readonly #now: () => number;
  /** Connects to the resolvers. Their own names are looked up by the system. */
  readonly #agent = new Agent();
  readonly #known = new Map<string, { addresses: LookupAddress[]; until: number }>();
  readonly #askOnce = singleFlight<LookupAddress[]>();
  #pausedUntil = 0;
  /** True after a resolver has timed out. Until one answers, look-ups don't wait for resolvers. */
  #isSilenced = false;
  #lastToAnswer: string | undefined;

  constructor(options: SecureDnsOptions) {
    this.#resolvers = options.resolvers;
    this.#fallback = options.fallback ?? systemLookup;
    this.#now = options.now ?? Date.now;
  }

  /** Takes the place of the system's look-up when a connection is made. */
  readonly lookup: LookupFunction = (host, options, callback) => {
    void this.#find(host.toLowerCase().replace(/\.$/, '')).then((found) => {
      const addresses = found.filter((address) => matchesFamily(address, options));
      const first = addresses[0];
      if (!first) this.#fallback(host, options, callback);
      else if (options.all) callback(null, addresses);
      else callback(null, first.address, first.family);
    });
  };

  /** Never fails: nothing found means that the system is asked. */
  async #find(host: string): Promise<LookupAddress[]> {
    if (!isPublicName(host) || this.#now() < this.#pausedUntil) return [];
    const known = this.#known.get(host);
    if (known && known.until > this.#now()) return known.addresses;
    const asked = this.#askOnce(() => this.#ask(host), host);
    return this.#isSilenced ? [] : asked;
  }

  async #ask(host: string): Promise<LookupAddress[]> {
    for (const resolver of this.#inOrder()) {
      try {
        const [v4, v6] = await Promise.all([
          this.#question(resolver, host, 4),
          this.#question(resolver, host, 6),
        ]);
        this.#lastToAnswer = resolver;
        this.#isSilenced = false;
        return this.#keep(host, v4, v6);
      } catch (error) {
        log.debug(`Secure DNS: no answer from ${resolver}:`, errorMessage(error));
        this.#isSilenced ||= error instanceof Error && error.name === 'TimeoutError';
      }
    }
    this.#pausedUntil = this.#now() + PAUSE_MS;
    return [];
  }

  /** Begins with the resolver that answered most recently: the others may not answer at all. */
  #inOrder(): string[] {
    const isLast = (resolver: string): number => Number(resolver === this.#lastToAnswer);
    return this.#resolvers().toSorted((a, b) => isLast(b) - isLast(a));
  }

  async #question(resolver: string, host: string, family: AddressFamily): Promise<DnsAnswer> {
    const { statusCode, body } = await request(new URL(resolver), {
      dispatcher: this.#agent,
      method: 'POST',
      headers: { 'content-type': 'application/dns-message', accept: 'application/dns-message' },
      body: encodeQuestion(host, family),
      signal: AbortSignal.timeout(QUESTION_TIMEOUT_MS),
    });
    const message = Buffer.from(await body.arrayBuffer());
    if (statusCode !== 200) throw new Error(`HTTP ${statusCode}`);
    return decodeAnswer(message, family);
  }

  #keep(host: string, v4: DnsAnswer, v6: DnsAnswer): LookupAddress[] {
    const addresses = [
      ...v4.addresses.map((address) => ({ address, family: 4 })),
      ...v6.addresses.map((address) => ({ address, family: 6 })),
    ];
    if (addresses.length === 0) return [];
    const ttls = [v4, v6].filter((answer) => answer.addresses.length > 0).map(({ ttl }) => ttl);
    const keptMs = Math.min(Math.min(...ttls) * 1000, LONGEST_KEPT_MS);
    if (this.#known.size >= MOST_KEPT) this.#known.clear();
    this.#known.set(host, { addresses, until: this.#now() + keptMs });
    return addresses;
  }
}

/** Whether the name is one that resolvers outside can know: two or more proper labels. */
function isPublicName(host: string): boolean {
  return (
    /^([a-z0-9_-]{1,63}\.)+[a-z0-9_-]{1,63}$/.test(host) &&
    !isLoopbackHost(host) &&
    !LOCAL_ENDINGS.some((ending) => host.endsWith(ending))
  );
}

function matchesFamily({ family }: LookupAddress, options: LookupOptions): boolean {
  const wanted = options.family === 'IPv4' ? 4 : options.family === 'IPv6' ? 6 : options.family;
  return !wanted || family === wanted;
}
