import { LOG_PASTE_HOST } from '../../../bridge/public-hosts.ts';
import { isLoopbackHost } from '../../base/network/hosts.ts';
import { service } from '../../base/service.ts';
import { buildSettings } from '../build-settings.ts';
import { endpointTable, type EndpointName } from '../endpoints.ts';

/** The launcher or the game needs these domains and their subdomains. */
const DOMAINS = [
  'mojang.com',
  'minecraft.net',
  'minecraftservices.com',
  'xboxlive.com',
  'login.live.com',
  'microsoftonline.com',
  'modrinth.com',
  'curseforge.com',
  'forgecdn.net',
  'fabricmc.net',
  'legacyfabric.net',
  'quiltmc.org',
  'glass-launcher.net',
  'minecraftforge.net',
  'neoforged.net',
  LOG_PASTE_HOST,
];

/**
 * Endpoints whose hosts may stand in the hosts file. Some players block DNS over HTTPS there on
 * purpose: the launcher then uses the system's DNS. Releases and information pages may lie at
 * GitHub: some players enter its fastest address in the hosts file.
 */
const HARMLESS: readonly string[] = [
  'CLOUDFLARE_DNS_URL',
  'GOOGLE_DNS_URL',
  'UPDATER_MANIFEST_BASE_URL',
  'UPDATER_RELEASES_URL',
  'WEBSITE_DOWNLOADS_URL',
  'FRACTUREISER_INFO_URL',
  'WEEDHACK_INFO_URL',
] satisfies EndpointName[];

// Built only once, since `isLauncherDomain` may be called for a hundred thousand names in a row.
const analyticsHosts = service(() => {
  const host = hostOf(endpointTable.ANALYTICS_ENDPOINT).replace(/^www\./, '');
  return [host, `www.${host}`];
});
const endpointHosts = service(() => {
  const needed = Object.entries(endpointTable).filter(([name]) => !HARMLESS.includes(name));
  return new Set(needed.map(([, address]) => hostOf(address)));
});

/** Whether the launcher or the game needs a host. Analytics don't count: players may block them. */
export function isLauncherDomain(name: string): boolean {
  const host = normalizeHost(name);
  if (host === '' || isLoopbackHost(host) || analyticsHosts().includes(host)) return false;
  if (endpointHosts().has(host)) return true;
  return [...DOMAINS, buildSettings.makerDomain]
    .filter(Boolean)
    .some((domain) => host === domain || host.endsWith(`.${domain}`));
}

export function normalizeHost(name: string): string {
  return name.trim().toLowerCase().replace(/\.$/, '');
}

function hostOf(address: string): string {
  return URL.parse(address)?.hostname.toLowerCase() ?? '';
}
