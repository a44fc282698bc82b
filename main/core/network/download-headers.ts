import { endpointTable } from '../endpoints.ts';
import { getCurseforgeApiKey } from '../settings.ts';
import { browserUserAgent } from './user-agents.ts';

/** File servers that answer 403 to programs that don't look like a browser. */
const BROWSERS_ONLY = ['forgecdn.net'];

/**
 * What every download sends. The content comes unpacked, so that its length can be checked and a
 * part of it continued.
 */
export function downloadHeadersFor(address: string): Record<string, string> {
  return {
    'accept-encoding': 'identity',
    ...(needsBrowserUserAgent(address) && { 'user-agent': browserUserAgent() }),
    ...extraHeadersFor(address),
  };
}

/** Whether downloads from that address must carry the browser's User-Agent. */
export function needsBrowserUserAgent(address: string): boolean {
  const host = URL.parse(address)?.hostname;
  return BROWSERS_ONLY.some((domain) => host === domain || host?.endsWith(`.${domain}`));
}

/** Further headers that downloads from that address need; none for most. */
export function extraHeadersFor(address: string): Record<string, string> {
  const key = getCurseforgeApiKey();
  const isCurseforge =
    URL.parse(address)?.origin === new URL(endpointTable.CURSEFORGE_API_BASE).origin;
  return isCurseforge && key ? { 'x-api-key': key } : {};
}
