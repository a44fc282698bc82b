import { browserUserAgent, productUserAgent } from './user-agents.ts';

/** File servers that answer 403 to programs that don't look like a browser. */
const BROWSERS_ONLY = ['forgecdn.net'];

/** What every request sends: services want to know which program calls. */
export function requestHeadersFor(address: URL): Record<string, string> {
  return {
    'user-agent': needsBrowserUserAgent(address) ? browserUserAgent() : productUserAgent(),
  };
}

function needsBrowserUserAgent({ hostname }: URL): boolean {
  return BROWSERS_ONLY.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}
