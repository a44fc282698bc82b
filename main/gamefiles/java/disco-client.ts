import path from 'node:path';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type { ThirdPartyJavaProvider } from '../../../bridge/records/java.ts';
import { errorMessage } from '../../base/errors.ts';
import {
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { isProtected } from '../downloads/task-kinds.ts';
import type { Platform } from '../libraries/platform.ts';
import { compareJavaVersions } from './components.ts';
import { chooseChecksum, type Checksum } from './disco-checksum.ts';

const log = createLogger('Disco');

type PackageType = 'jre' | 'jdk';

interface DiscoQuery {
  /** A major version, or a range such as "8.0.302..<8.0.321". */
  version: string;
  platform: Platform;
  distribution: ThirdPartyJavaProvider;
  packageType: PackageType;
}

/** A build as the catalogue lists it. */
interface PackageRecord {
  distribution: string;
  /** On Linux "glibc" or "musl". */
  lib_c_type: string;
  java_version?: string;
  major_version: number;
  distribution_version: string;
  package_type: PackageType;
  archive_type: string;
  filename: string;
  /** -1 when unknown. */
  size: number;
  links?: { pkg_info_uri?: string };
}

interface PackageInfo {
  direct_download_uri?: string;
  filename?: string;
  checksum?: string;
  checksum_uri?: string;
}

/** A build that can be downloaded. Some have no published checksum. */
export interface DiscoPackage extends Partial<Checksum> {
  provider: ThirdPartyJavaProvider;
  majorVersion: number;
  javaVersion: string;
  distributionVersion: string;
  packageType: PackageType;
  archiveType: string;
  filename: string;
  size: number;
  directDownloadUri: string;
}

interface CacheEntry {
  /** When the list was fetched. */
  timestamp: number;
  packages: PackageRecord[];
  /** The build chosen last. It serves when the catalogue can't be reached, or lists nothing. */
  resolved?: DiscoPackage;
}

interface Cache {
  version: typeof CACHE_VERSION;
  entries: Record<string, CacheEntry>;
}

const CACHE_VERSION = 2;
const LIFETIME_MS = 24 * 60 * 60 * 1000;
/** An empty list expires sooner: in some outages, the catalogue says that there are no builds. */
const EMPTY_LIFETIME_MS = 5 * 60 * 1000;
const SYSTEMS = { windows: 'windows', osx: 'macos', linux: 'linux' };
const PROCESSORS: Record<string, string> = { arm64: 'aarch64' };
const LINUX_LIBC = 'glibc';

/** Finds Temurin and Zulu builds of a Java version. */
export class DiscoClient {
  readonly #cacheFile: string;
  readonly #now: () => number;
  #cache: Cache | undefined;
  #unreachable: unknown;

  constructor(options: { runtimeDir: string; now: () => number }) {
    this.#cacheFile = path.join(options.runtimeDir, 'disco-cache.json');
    this.#now = options.now;
  }

  /** Why the catalogue didn't answer the last search for a build; undefined if it did. */
  get unreachable(): unknown {
    return this.#unreachable;
  }

  /** Searches the preferred distribution first. In each distribution, a JRE goes before a JDK. */
  async pickPackage(
    version: string,
    platform: Platform,
    preferred?: ThirdPartyJavaProvider,
  ): Promise<DiscoPackage | null> {
    this.#unreachable = undefined;
    const distributions: ThirdPartyJavaProvider[] =
      preferred === 'zulu' ? ['zulu', 'temurin'] : ['temurin', 'zulu'];
    for (const distribution of distributions) {
      for (const packageType of ['jre', 'jdk'] as const) {
        const found = await this.#tryQuery({ version, platform, distribution, packageType });
        if (found) return found;
      }
    }
    return null;
  }

  async #tryQuery(query: DiscoQuery): Promise<DiscoPackage | null> {
    const { os, arch } = query.platform;
    const key = [query.version, query.distribution, query.packageType, os, arch].join('|');
    const entry = await this.#currentEntry(key, query);
    if (!entry) return null;
    const { resolved, packages } = entry;
    const newest = newestOf(packages);
    if (!newest) return resolved ?? null;
    if (resolved?.javaVersion === newest.java_version) return resolved!;
    try {
      entry.resolved = await resolvePackage(newest, query.distribution);
      this.#save();
      return entry.resolved;
    } catch (error) {
      log.warn(`Failed to resolve download for ${newest.filename}:`, errorMessage(error));
      return resolved ?? null;
    }
  }

  /** If the catalogue can't be reached, its last answer is used. */
  async #currentEntry(key: string, query: DiscoQuery): Promise<CacheEntry | undefined> {
    const { entries } = this.#loadCache();
    const known = entries[key];
    const lifetimeMs = known?.packages.length ? LIFETIME_MS : EMPTY_LIFETIME_MS;
    if (known && isFresh(known.timestamp, lifetimeMs, this.#now())) return known;
    try {
      // The catalogue has just failed to answer: asking it again would only waste time.
      if (this.#unreachable) throw this.#unreachable;
      const packages = await this.#fetchPackages(query);
      const resolved = known?.resolved;
      entries[key] = { timestamp: this.#now(), packages, ...(resolved && { resolved }) };
      this.#save();
      return entries[key];
    } catch (error) {
      this.#unreachable = error;
      if (!known?.resolved) {
        log.warn(`Disco API unreachable and no cache for ${key}:`, errorMessage(error));
        return undefined;
      }
      log.warn(`Disco API unreachable, using cached package for ${key}`);
      return known;
    }
  }

  async #fetchPackages(query: DiscoQuery): Promise<PackageRecord[]> {
    const { version, distribution, packageType } = query;
    const { os, arch } = query.platform;
    const parameters = new URLSearchParams({
      version,
      // Sends both names of this filter: the service ignores the one that it doesn't know.
      distro: distribution,
      distribution,
      operating_system: SYSTEMS[os],
      architecture: PROCESSORS[arch] ?? arch,
      archive_type: os === 'windows' ? 'zip' : 'tar.gz',
      package_type: packageType,
      javafx_bundled: 'false',
      release_status: 'ga',
      directly_downloadable: 'true',
      // A range of versions asks for older builds, which `latest` would leave out.
      ...(!version.includes('..') && { latest: 'available' }),
      ...(os === 'linux' && { libc_type: LINUX_LIBC, lib_c_type: LINUX_LIBC }),
    });
    const packages = await resultsOf<PackageRecord>(
      `${endpointTable.DISCO_API_BASE}/packages?${parameters}`,
    );
    return packages.filter(
      (found) =>
        found.distribution === distribution &&
        found.package_type === packageType &&
        (os !== 'linux' || found.lib_c_type === LINUX_LIBC),
    );
  }

  #loadCache(): Cache {
    this.#cache ??= readJsonWithBackup(this.#cacheFile, isCache)?.data ?? {
      version: CACHE_VERSION,
      entries: {},
    };
    return this.#cache;
  }

  #save(): void {
    try {
      writeJsonWithBackup(this.#cacheFile, this.#cache);
    } catch (error) {
      log.debug('The catalogue could not be saved:', errorMessage(error));
    }
  }
}

async function resultsOf<T>(address: string): Promise<T[]> {
  const { result } = await fetchJson<{ result?: unknown }>(address);
  return Array.isArray(result) ? (result as T[]) : [];
}

function newestOf(packages: PackageRecord[]): PackageRecord | undefined {
  return packages
    .filter(({ java_version: version, links }) => version && links?.pkg_info_uri)
    .reduce<PackageRecord | undefined>(
      (best, next) =>
        best && compareJavaVersions(next.java_version!, best.java_version!) <= 0 ? best : next,
      undefined,
    );
}

async function resolvePackage(
  record: PackageRecord,
  provider: ThirdPartyJavaProvider,
): Promise<DiscoPackage> {
  const [info] = await resultsOf<PackageInfo>(record.links!.pkg_info_uri!);
  if (!info?.direct_download_uri) {
    throw new Error(`Disco package info for ${record.filename} is missing a download`);
  }
  const filename = plainFileName(info.filename || record.filename);
  const checksum = await chooseChecksum(filename, info);
  const isUnpublished = !info.checksum && !info.checksum_uri;
  if (!checksum && !(isUnpublished && isProtected(info.direct_download_uri))) {
    throw new Error(`Disco package info for ${filename} is missing a usable checksum`);
  }
  return {
    provider,
    majorVersion: record.major_version,
    javaVersion: record.java_version!,
    distributionVersion: record.distribution_version,
    packageType: record.package_type,
    archiveType: record.archive_type,
    filename,
    size: Math.max(0, record.size),
    directDownloadUri: info.direct_download_uri,
    ...checksum,
  };
}

/** Returns the name without folders: the archive is stored under it. */
function plainFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!;
  if (/^\.*$/.test(last)) throw new Error(`Disco package has no usable file name: ${name}`);
  return last;
}

function isCache(value: unknown): value is Cache {
  return isJsonObject(value) && value.version === CACHE_VERSION && isJsonObject(value.entries);
}
