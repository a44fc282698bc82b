import { getCurseforgeApiKey } from './curseforge-key.ts';
import { endpointTable } from './endpoints.ts';
import { browserUserAgent, productUserAgent } from './user-agents.ts';

/** What every request sends: most services want to know which program calls. */
export function requestHeadersFor(address: URL): Record<string, string> {
  if (!isCurseforgeFileServer(address)) return { 'user-agent': productUserAgent() };
  // These servers answer 403 to programs that don't look like a browser, and 401 without the key.
  const key = getCurseforgeApiKey();
  return { 'user-agent': browserUserAgent(), ...(key && { 'x-api-key': key }) };
}

/** Whether an address may get the CurseForge key. Over plain http, others could read the key. */
function isCurseforgeFileServer({ protocol, host }: URL): boolean {
  const base = new URL(endpointTable.CURSEFORGE_FILES_BASE);
  return protocol === base.protocol && `.${host}`.endsWith(`.${base.host}`);
}
