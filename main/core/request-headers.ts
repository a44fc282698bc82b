import { endpointTable } from './endpoints.ts';
import { getCurseforgeApiKey } from './settings.ts';
import { browserUserAgent, productUserAgent } from './user-agents.ts';

/** File servers that answer 403 to programs that don't look like a browser. */
const BROWSERS_ONLY = ['forgecdn.net'];

/** What every request sends: services want to know which program calls, and one wants its key. */
export function requestHeadersFor(address: URL): Record<string, string> {
  const key = getCurseforgeApiKey();
  const isCurseforge = address.origin === new URL(endpointTable.CURSEFORGE_API_BASE).origin;
  return {
    'user-agent': needsBrowserUserAgent(address) ? browserUserAgent() : productUserAgent(),
    ...(isCurseforge && key && { 'x-api-key': key }),
  };
}

function needsBrowserUserAgent({ hostname }: URL): boolean {
  return BROWSERS_ONLY.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}
