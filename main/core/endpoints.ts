import { LOG_PASTE_HOST } from '../../bridge/public-hosts.ts';
import { StartError } from '../base/errors.ts';
import { isLoopbackHost } from '../base/network/hosts.ts';
import { readAtLoad, readTextRecord } from '../base/start-files.ts';
import { buildSettings } from './build-settings.ts';

/** The reverse-domain identifier by which the system knows the program. */
export const APP_USER_MODEL_ID = buildSettings.applicationId || 'app.tarnwick.launcher';

/** Ornithe lists its versions by generation. Those of this generation are offered to players. */
export const ORNITHE_INTERMEDIARY_GENERATION = 2;

/** An identifier that Xbox Live expects in a request. Nothing is fetched from this address. */
export const XBOX_RELYING_PARTY = 'http://auth.xboxlive.com';

const table = {
  // The maker's own services and pages: fill them in, without a slash at the end. Where one is empty,
  // the feature that needs it is off.
  /** Updates: the file "/stable/releases.json" below this address names the newest release. */
  UPDATER_MANIFEST_BASE_URL: '',
  /** Updates: the page that lists the releases; their files lie at "/download/v<version>/". */
  UPDATER_RELEASES_URL: '',
  /** The page where players download releases by hand. If empty, `UPDATER_RELEASES_URL` is used. */
  WEBSITE_DOWNLOADS_URL: '',
  /** A second place for "/stable/releases.json"; nightly releases lie there too, at "/nightly/". */
  UPDATER_FEED_BASE_URL: '',
  /** News on the start page: a JSON file, as in `tests/services/maker.ts`. */
  DEFAULT_NEWS_API_URL: '',
  /** How the start page is arranged: a JSON file, `RemoteConfig` in `bridge/records/news.ts`. */
  REMOTE_CONFIG_API_URL: '',
  /** The public servers of the page "Servers": a JSON file, as in `tests/services/olvero.ts`. */
  SERVERS_API_URL: '',
  /** Details of one server, at "/<id>"; "/<id>/ip-copy" is called when its address is copied. */
  SERVER_API_BASE: '',
  /** Skins and capes of offline accounts: profiles like those of Mojang, at "/<uuid>.json". */
  VEXMOOR_SESSION_PROFILE_BASE: '',
  /** A JSON file that helps to find `tarnwick-fx.jar`, which shows players' skins in the game. */
  SKIN_AGENT_MIRROR_URL: '',
  SKIN_AGENT_SECOND_MIRROR_URL: '',
  /** A Maven repository with libraries for old games on Apple silicon (`built-in-patches.ts`). */
  MAKER_MAVEN_URL: '',
  /** A JSON file with patches that replace those of `built-in-patches.ts`. */
  LIBRARY_PATCHES_URL: '',
  /** A public page that tells how to get rid of the malware "weedhack". */
  WEEDHACK_INFO_URL: '',

  // Public services.
  ANALYTICS_ENDPOINT: 'https://www.google-analytics.com/mp/collect',
  BABRIC_META_BASE_URL: 'https://meta.babric.glass-launcher.net/v2',
  CLOUDFLARE_DNS_URL: 'https://cloudflare-dns.com/dns-query',
  CURSEFORGE_API_BASE: 'https://api.curseforge.com/v1',
  /** Files and pictures lie on subdomains of this host. */
  CURSEFORGE_FILES_BASE: 'https://forgecdn.net',
  DISCO_API_BASE: 'https://api.foojay.io/disco/v3.0',
  FABRIC_META_BASE_URL: 'https://meta.fabricmc.net/v2',
  FORGE_FILES_BASE: 'https://files.minecraftforge.net/net/minecraftforge/forge',
  FORGE_MAVEN_BASE: 'https://maven.minecraftforge.net/net/minecraftforge/forge',
  FRACTUREISER_INFO_URL: 'https://github.com/fractureiser-investigation/fractureiser',
  GOOGLE_DNS_URL: 'https://dns.google/dns-query',
  JAVA_RUNTIME_MANIFEST_URL:
    'https://launchermeta.mojang.com/v1/products/java-runtime/2ec0cc96c44e5a76b9c8b7c39df7210883d12871/all.json',
  LEGACY_FABRIC_META_BASE_URL: 'https://meta.legacyfabric.net/v2',
  LOG_PASTE_BASE: `https://api.${LOG_PASTE_HOST}`,
  MAVEN_CENTRAL_URL: 'https://repo1.maven.org/maven2/',
  MICROSOFT_AUTH_URL: 'https://login.live.com/oauth20_authorize.srf',
  MICROSOFT_TOKEN_URL: 'https://login.live.com/oauth20_token.srf',
  MINECRAFT_ACTIVE_CAPE_URL: 'https://api.minecraftservices.com/minecraft/profile/capes/active',
  MINECRAFT_ACTIVE_SKIN_URL: 'https://api.minecraftservices.com/minecraft/profile/skins/active',
  MINECRAFT_AUTH_URL: 'https://api.minecraftservices.com/authentication/login_with_xbox',
  MINECRAFT_LIBRARIES_URL: 'https://libraries.minecraft.net/',
  MINECRAFT_OWNERSHIP_URL: 'https://api.minecraftservices.com/entitlements/mcstore',
  MINECRAFT_PROFILE_URL: 'https://api.minecraftservices.com/minecraft/profile',
  MINECRAFT_RESOURCES_BASE: 'https://resources.download.minecraft.net',
  MINECRAFT_SERVICES_BASE: 'https://api.minecraftservices.com',
  MINECRAFT_SKINS_URL: 'https://api.minecraftservices.com/minecraft/profile/skins',
  /** Pictures of skins and capes; no other host is asked for them. */
  MINECRAFT_TEXTURES_BASE: 'https://textures.minecraft.net',
  MODRINTH_API_BASE: 'https://api.modrinth.com/v2',
  MODRINTH_CDN_BASE: 'https://cdn.modrinth.com',
  MOJANG_SESSION_PROFILE_BASE: 'https://sessionserver.mojang.com/session/minecraft/profile',
  NEOFORGE_MAVEN_BASE: 'https://maven.neoforged.net/releases/net/neoforged',
  NEWS_IMAGE_BASE_URL: 'https://launchercontent.mojang.com/',
  ORNITHE_MC_VERSIONS_BASE_URL: 'https://ornithemc.net/mc-versions',
  ORNITHE_META_BASE_URL: 'https://meta.ornithemc.net/v3',
  /** Serves the head of a player at "/helm/<uuid>/64.png". */
  PLAYER_HEAD_BASE: 'https://minotar.net',
  QUILT_META_BASE_URL: 'https://meta.quiltmc.org/v3',
  VANILLA_MANIFEST_URL: 'https://piston-meta.mojang.com/mc/game/version_manifest_v2.json',
  XBOX_AUTH_URL: 'https://user.auth.xboxlive.com/user/authenticate',
  XSTS_AUTH_URL: 'https://xsts.auth.xboxlive.com/xsts/authorize',
};

export type EndpointTable = typeof table;

export type EndpointName = keyof EndpointTable;

/**
 * The address of every remote service. Read an entry when it is used, not while a module loads:
 * tests put their own services in place with `replaceEndpoints`.
 */
export const endpointTable: Readonly<EndpointTable> = table;

/** DNS over HTTPS, for the program and its windows; the first choice first. */
export function secureDnsResolvers(): string[] {
  return [endpointTable.CLOUDFLARE_DNS_URL, endpointTable.GOOGLE_DNS_URL];
}

/** Whether an address leads to one of these services. */
export function isServiceAddress({ origin }: URL): boolean {
  return Object.values(table).some((address) => URL.parse(address)?.origin === origin);
}

/** Uses these addresses from now on. An empty one means that there is no such service. */
export function replaceEndpoints(addresses: Partial<EndpointTable>): void {
  Object.assign(table, addresses);
}

/** The entries of an endpoint file, a JSON object from endpoint name to address. */
export function readEndpointFile(file: string): Partial<EndpointTable> {
  const addresses = readTextRecord(file, Object.keys(table) as EndpointName[]);
  for (const [name, address] of Object.entries(addresses)) {
    const problem = problemOf(address);
    if (problem) throw new StartError(`${file}: the address of "${name}" ${problem}`);
  }
  return addresses;
}

function problemOf(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url) return 'is not a web address';
  if (url.protocol === 'https:') return undefined;
  if (url.protocol !== 'http:') return 'must begin with https';
  return isLoopbackHost(url.hostname) ? undefined : 'must use https, as it is not on this machine';
}

const file = process.env.TARNWICK_ENDPOINTS;
if (file) replaceEndpoints(readAtLoad(() => readEndpointFile(file), {}));
