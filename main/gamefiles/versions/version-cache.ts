import path from 'node:path';
import { getGameTypeFamily, isInstallerLoader } from '../../../bridge/game-types.ts';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import type {
  ModdedVersionList,
  VersionEntry,
  VersionManifest,
} from '../../../bridge/records/versions.ts';
import { within } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { sha1File, sha1Of } from '../../base/files/hash.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { isVersionName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { MismatchError } from '../../base/network/fetch-error.ts';
import { fetchBytes, fetchJson } from '../../base/network/fetch-with-retry.ts';
import { Remembered } from '../../base/remembered.ts';
import { service } from '../../base/service.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { MANIFESTS_DIR, VERSIONS_DIR } from '../../core/paths.ts';
import { noVersionSource, VersionManagerError } from '../version-manager-error.ts';
import {
  configsWithParentManifest,
  fabricMetaConfig,
  listFabricMetaVersions,
  type FabricMetaConfig,
} from './fabric-meta.ts';
import { installerVersionList } from './installer-versions.ts';
import { VERSION_JSON_TRANSFORMS } from './ornithe.ts';
import { readStoredJson, storeJson, toStoredText, writeJson } from './stored-json.ts';
import {
  hasLocalVersion,
  isVersionJson,
  isVersionManaged,
  LOCAL_VERSION_SCHEME,
  noteDescription,
  readDigests,
  versionJsonPath,
} from './version-folders.ts';

const log = createLogger('Version/Cache');

const LIST_LIFETIME_MS = 5 * 60 * 1000;
/** For this long after a slow request, callers get the stored list without waiting. */
const LATE_LIST_MS = 30_000;
const VERSION_LIFETIME_MS = 60 * 60 * 1000;
/** For this long, a description that was published anew isn't fetched again. */
const RETRY_MS = 60 * 60 * 1000;
/** How long a launch waits for one. Most change weekly, so in a silent network, many launches wait. */
const REPUBLISHED_PATIENCE_MS = 5000;
/** `save` refuses longer descriptions, which could fill the disk. Usual ones are far shorter. */
const MAX_VERSION_LETTERS = 10_000_000;

/** Where to find a version's description. The entries of version lists fit this type. */
export type VersionSource = Pick<VersionEntry, 'url' | 'sha1'> & { id?: string };

/** A description that the game's maker has published in place of the stored one. */
export interface RepublishedVersion {
  version: VersionJson;
  sha1: string;
}

export interface CacheOptions {
  /** Goes past the copies in memory and on disk. */
  refresh?: boolean;
}

/**
 * The versions that can be installed, and the description of each. What was fetched is kept
 * in memory for a while, and also on disk, in case the network fails.
 */
export class VersionCache {
  readonly #versionsDir: string;
  readonly #manifestsDir: string;
  readonly #manifests: Remembered<VersionManifest>;
  readonly #parentManifests: Remembered<VersionManifest>;
  readonly #loaderLists: Remembered<ModdedVersionList>;
  readonly #versions: Remembered<VersionJson>;
  /** By digest, when descriptions that were published anew were last fetched. */
  readonly #renewals = new Map<string, number>();
  readonly #now: () => number;
  #isLateUntil = 0;

  constructor(options: { versionsDir: string; manifestsDir: string; now?: () => number }) {
    const { versionsDir, manifestsDir, now = Date.now } = options;
    this.#versionsDir = versionsDir;
    this.#manifestsDir = manifestsDir;
    this.#now = now;
    this.#manifests = new Remembered(LIST_LIFETIME_MS, now);
    this.#parentManifests = new Remembered(LIST_LIFETIME_MS, now);
    this.#loaderLists = new Remembered(LIST_LIFETIME_MS, now);
    this.#versions = new Remembered(VERSION_LIFETIME_MS, now);
  }

  getVanillaManifest(options?: CacheOptions): Promise<VersionManifest> {
    return this.#manifests.get('vanilla', options, () =>
      this.#fetchList('vanilla', isVersionManifest, () =>
        fetchJson(endpointTable.VANILLA_MANIFEST_URL),
      ),
    );
  }

  /** The game's versions for callers that would rather have an older list than wait for long. */
  async getVanillaManifestWithin(patienceMs: number): Promise<VersionManifest> {
    const newest = this.getVanillaManifest();
    const patience = this.#now() < this.#isLateUntil ? 0 : patienceMs;
    const inTime = await within(patience, newest);
    if (inTime) return inTime;
    if (patience > 0) this.#isLateUntil = this.#now() + LATE_LIST_MS;
    return (await this.readStoredManifest()) ?? newest;
  }

  /** The game's own versions as they were last fetched, without asking the network. */
  readStoredManifest(): Promise<VersionManifest | undefined> {
    return readStoredJson(this.#listFile('vanilla'), isVersionManifest);
  }

  /** Returns the game versions that a Fabric-like loader needs. Its maker may have changed them. */
  getParentManifest({ parentManifest }: FabricMetaConfig): Promise<VersionManifest> {
    if (!parentManifest) return this.getVanillaManifest();
    const { cacheName, url } = parentManifest;
    return this.#parentManifests.get(cacheName, {}, () =>
      this.#fetchList(cacheName, isVersionManifest, () => fetchJson(url)),
    );
  }

  async findVanillaVersion(id: string): Promise<VersionEntry | undefined> {
    const { versions } = await this.getVanillaManifest();
    return versions.find((version) => version.id === id);
  }

  /** Finds a version of the game, or a changed one on which a loader builds. */
  async findGameVersion(id: string): Promise<VersionSource | undefined> {
    return (await this.findVanillaVersion(id)) ?? this.findSyntheticParent(id);
  }

  /** Finds a version like "1.12.2-vanilla": without a loader, but changed by a loader's maker. */
  async findSyntheticParent(id: string): Promise<VersionSource | undefined> {
    for (const config of configsWithParentManifest()) {
      const { idSuffix } = config.parentManifest;
      if (!id.endsWith(idSuffix)) continue;
      const { versions } = await this.getParentManifest(config);
      const entry = versions.find((version) => version.id + idSuffix === id);
      if (entry) return { url: entry.url, ...(entry.sha1 && { sha1: entry.sha1 }), id };
    }
    return undefined;
  }

  async getModdedManifest(gameType: string, options?: CacheOptions): Promise<ModdedVersionList> {
    const fetchVersions = this.#loaderSource(gameType);
    return this.#loaderLists.get(gameType, options, () =>
      this.#fetchList(gameType, isLoaderList, fetchVersions),
    );
  }

  /**
   * Returns a version's description. If `source` has an id, a stored copy is preferred to a
   * download. Without an id, a stored copy is used only if the network fails. What a modpack or
   * another launcher has brought doesn't count as a copy of a published version.
   */
  getVersionJson(source: VersionSource, options: CacheOptions = {}): Promise<VersionJson> {
    const { url, sha1, id } = source;
    return this.#versions.get(`${sha1 ?? url} ${id ?? ''}`, options, async () => {
      const isLocal = url.startsWith(LOCAL_VERSION_SCHEME);
      const stored = isLocal
        ? await this.readStoredVersion(id)
        : !options.refresh && (await this.#readCopy(id));
      if (stored) return stored;
      let fetched: VersionJson;
      try {
        if (isLocal) throw new Error('The version is not on this machine');
        fetched = await this.#fetchVersion(source);
      } catch (error) {
        const fallback =
          id === undefined && !options.refresh && (await this.#readCopy(idInUrl(url)));
        if (fallback) return fallback;
        const message = `Failed to fetch version JSON from ${url}`;
        throw new VersionManagerError('VERSION_JSON_FETCH_FAILED', message, error);
      }
      await this.#store(fetched, sha1);
      return fetched;
    });
  }

  /** The description on disk. A damaged one is put aside, so that the next request fetches it. */
  async readStoredVersion(id: string | undefined): Promise<VersionJson | undefined> {
    if (id === undefined || !isVersionName(id)) return undefined;
    return readStoredJson(versionJsonPath(id, this.#versionsDir), isVersionJson);
  }

  /**
   * Fetches the description of a game version if the stored list of versions names a newer one than
   * the stored description. Returns undefined if there is none, or if the old one must stay: the
   * player has changed it, or the game's jar would change, which loaders have patched. After a
   * failure, the next launches shouldn't wait again, so each one is only fetched once in a while.
   * The assets stay: their translations change nearly every week, which closes no security holes,
   * and players with a slow line would wait at each launch.
   */
  async fetchRepublished(id: string, signal: AbortSignal): Promise<RepublishedVersion | undefined> {
    if (!isVersionManaged(id, this.#versionsDir)) return undefined;
    const { versions = [] } = (await this.readStoredManifest()) ?? {};
    const { url, sha1 } = versions.find((entry) => entry.id === id) ?? {};
    const digests = readDigests(id, this.#versionsDir);
    if (!url || !sha1 || sha1 === digests?.published) return undefined;
    if (isFresh(this.#renewals.get(sha1) ?? -Infinity, RETRY_MS, this.#now())) return undefined;
    const stored = await this.#readCopy(id);
    if (!stored) return undefined;
    const file = versionJsonPath(id, this.#versionsDir);
    if (digests && digests.written !== (await sha1File(file))) return undefined;

    this.#renewals.set(sha1, this.#now());
    const fetching = fetchBytes(url, { signal, maxAttempts: 1 });
    const bytes = await within(REPUBLISHED_PATIENCE_MS, fetching);
    if (!bytes) throw new Error('Its description takes too long');
    if (sha1Of(bytes) !== sha1) throw new MismatchError('Hash', sha1, sha1Of(bytes));
    const version = JSON.parse(bytes.toString('utf8')) as VersionJson;
    const hasSameJar = version.downloads?.client?.sha1 === stored.downloads?.client?.sha1;
    if (!hasSameJar) return undefined;
    const { assets, assetIndex } = stored;
    return { version: { ...version, assets, assetIndex }, sha1 };
  }

  /**
   * Stores a description, such as a loader installer's, in place of any other with the same id.
   * `published` is the SHA-1 digest under which the game's maker lists it.
   */
  async save(version: VersionJson, published?: string): Promise<void> {
    // The length of the stored text counts: indentation makes deeply nested lists far longer.
    if (toStoredText(version).length > MAX_VERSION_LETTERS) {
      const message = `The description of version ${version.id} is too large`;
      throw new VersionManagerError('INVALID_VERSION_JSON', message);
    }
    await this.#store(version, published);
    // Memory may still hold the old description. Its key there is unknown, so all are removed.
    this.#versions.clear();
  }

  hasLocalVersion(id: string): boolean {
    return hasLocalVersion(id, this.#versionsDir);
  }

  /** Clears the memory, except for `#parentManifests`. The copies on disk stay. */
  clearCache(): void {
    this.#manifests.clear();
    this.#loaderLists.clear();
    this.#versions.clear();
  }

  async #readCopy(id: string | undefined): Promise<VersionJson | undefined> {
    const stored = await this.readStoredVersion(id);
    return stored?.broughtBy ? undefined : stored;
  }

  #loaderSource(gameType: string): () => Promise<ModdedVersionList> {
    if (isInstallerLoader(gameType)) return () => installerVersionList(gameType);
    if (getGameTypeFamily(gameType) !== 'fabric-meta') throw noVersionSource(gameType);
    const config = fabricMetaConfig(gameType);
    return async () => listFabricMetaVersions(config, await this.getParentManifest(config));
  }

  /** An empty or strange answer counts as a failure: it must not replace a good copy. */
  async #fetchList<T>(
    name: string,
    isUsable: (value: unknown) => value is T,
    fetchIt: () => Promise<unknown>,
  ): Promise<T> {
    const file = this.#listFile(name);
    try {
      const list = await fetchIt();
      if (!isUsable(list)) throw new Error('The answer lists no versions');
      await storeJson(file, list);
      return list;
    } catch (error) {
      const stored = await readStoredJson(file, isUsable);
      if (!stored) {
        const message = `Failed to fetch ${name} version manifest`;
        throw new VersionManagerError('MANIFEST_FETCH_FAILED', message, error);
      }
      log.warn(`Using the stored list of ${name} versions:`, errorMessage(error));
      return stored;
    }
  }

  #listFile(name: string): string {
    return path.join(this.#manifestsDir, `${name}.json`);
  }

  async #fetchVersion({ url, id }: VersionSource): Promise<VersionJson> {
    const fetched = await fetchJson(url);
    if (!isVersionJson(fetched)) throw new Error('The answer is not a version description');
    let version = fetched;
    const context = { url, versionId: id };
    for (const transform of VERSION_JSON_TRANSFORMS) {
      if (transform.matches(context)) version = await transform.apply(version, context, fetchJson);
    }
    return id === undefined ? version : { ...version, id };
  }

  /** Fails when the description can't be written: without it, the version would never start. */
  async #store(version: VersionJson, published: string | undefined): Promise<void> {
    const { id } = version;
    if (!isVersionName(id)) {
      throw new VersionManagerError('INVALID_VERSION_JSON', `Invalid version id: ${id}`);
    }
    // If the program ends before the last step, the new file must not count as the player's.
    if (isVersionManaged(id, this.#versionsDir)) noteDescription(id, undefined, this.#versionsDir);
    await writeJson(versionJsonPath(id, this.#versionsDir), version);
    const written = sha1Of(Buffer.from(toStoredText(version)));
    noteDescription(id, published ? { published, written } : undefined, this.#versionsDir);
  }
}

export const getVersionCache = service(
  () => new VersionCache({ versionsDir: VERSIONS_DIR, manifestsDir: MANIFESTS_DIR }),
);

function isVersionManifest(value: unknown): value is VersionManifest {
  return (
    isLoaderList(value) && isJsonObject(value.latest) && typeof value.latest.release === 'string'
  );
}

function isLoaderList(value: unknown): value is ModdedVersionList & Record<string, unknown> {
  return isJsonObject(value) && Array.isArray(value.versions) && value.versions.length > 0;
}

/** "1.20.4" for an address that ends in "/1.20.4.json". */
function idInUrl(url: string): string | undefined {
  return /([^/]+)\.json(?:[?#]|$)/.exec(url)?.[1];
}
