import { readFileSync } from 'node:fs';
import { chmod, copyFile, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { componentOf } from '../../../bridge/intel-runtimes.ts';
import type { JavaRuntimeInfo } from '../../../bridge/records/java.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { sha1File } from '../../base/files/hash.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { Remembered } from '../../base/remembered.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { officialLauncherDir } from '../../core/other-launchers.ts';
import { isHiddenComponent, javaMajorFromVersionName } from './components.ts';
import { listedFiles, type ListedFile, type RuntimeFileManifest } from './file-manifest.ts';
import { ordinaryRuntime } from './older-java.ts';
import { runtimePlatformKey, type RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Java');

/** The published runtimes by platform key, then component. Only the first of each list counts. */
type JavaRuntimeIndex = Record<string, Record<string, JavaRuntimeInfo[]>>;

/** Short, since a new version of the game may need a runtime that has just come out. */
const LIFETIME_MS = 5 * 60 * 1000;

/** The game vendor's own runtimes: what there is, and which files belong to each. */
export class MojangRuntimes {
  readonly #folders: RuntimeFolders;
  readonly #index: Remembered<JavaRuntimeIndex>;
  readonly #manifests: Remembered<RuntimeFileManifest>;
  #unreachable: unknown;

  constructor({ folders, now }: { folders: RuntimeFolders; now: () => number }) {
    this.#folders = folders;
    this.#index = new Remembered(LIFETIME_MS, now);
    this.#manifests = new Remembered(LIFETIME_MS, now);
  }

  /** Why the list of runtimes is unknown; undefined if it is known. */
  get unreachable(): unknown {
    return this.#unreachable;
  }

  /** Returns what is published for this machine, else for any other; null if nothing is known. */
  async getInfo(component: string): Promise<JavaRuntimeInfo | null> {
    const index = await this.#knownIndex();
    const own = index[this.#folders.platformKeyOf(component)];
    for (const runtimes of [own, ...Object.values(index)]) {
      const info = runtimes?.[publishedName(component)]?.[0];
      if (info) return info;
    }
    return null;
  }

  async isAvailable(component: string): Promise<boolean> {
    return (await this.#listed(component)) !== undefined;
  }

  /** Returns the components of all platforms. */
  async getAllComponents(): Promise<string[]> {
    const names = Object.values(await this.#knownIndex()).flatMap((runtimes) =>
      Object.keys(runtimes).filter((name) => runtimes[name]!.length > 0),
    );
    return [...new Set(names)].filter((name) => !isHiddenComponent(name));
  }

  async componentForMajor(major: number): Promise<string | null> {
    const runtimes = (await this.#knownIndex())[runtimePlatformKey(this.#folders.platform)] ?? {};
    const found = Object.entries(runtimes).find(
      ([name, [info]]) =>
        !isHiddenComponent(name) && info && javaMajorFromVersionName(info.version.name) === major,
    );
    return found?.[0] ?? null;
  }

  /** Null when the runtime isn't published for this machine, or its manifest can't be fetched. */
  async getManifest(component: string): Promise<RuntimeFileManifest | null> {
    try {
      return await this.fetchManifest(component);
    } catch (error) {
      log.debug(`No manifest for ${component}:`, errorMessage(error));
      return null;
    }
  }

  /** The list of a runtime's files. Fails with the reason when there is none. */
  fetchManifest(component: string): Promise<RuntimeFileManifest> {
    return this.#manifests.get(component, {}, async () => {
      try {
        const info = await this.#listed(component);
        if (!info) throw new Error('It is not listed for this machine');
        const manifest = await fetchJson<RuntimeFileManifest>(info.manifest.url);
        if (!isJsonObject(manifest.files)) throw new Error('The list of files is not one');
        return manifest;
      } catch (error) {
        const message = `Failed to get manifest for ${component}: ${errorMessage(error)}`;
        throw new Error(message, { cause: error });
      }
    });
  }

  /** Copies the files that the official launcher already has. The others are downloaded later. */
  async seedFromOfficialLauncher(component: string, manifest: RuntimeFileManifest): Promise<void> {
    const name = publishedName(component);
    const key = this.#folders.platformKeyOf(component);
    const source = path.join(officialLauncherDir(), 'runtime', name, key, name);
    const target = this.#folders.component(component);
    if (!(await stat(source).catch(() => undefined))) return;
    let seeded = 0;
    for (const file of listedFiles(manifest)) {
      try {
        if (await seedFile(file, source, target)) seeded++;
      } catch (error) {
        // The file is downloaded instead.
        log.debug(`Could not seed ${file.path}:`, errorMessage(error));
      }
    }
    if (seeded > 0) {
      log.info(`Seeded ${seeded} ${component} runtime files from the official launcher`);
    }
  }

  async #listed(component: string): Promise<JavaRuntimeInfo | undefined> {
    const key = this.#folders.platformKeyOf(component);
    return (await this.#knownIndex())[key]?.[publishedName(component)]?.[0];
  }

  /** Empty when the list can't be fetched and there is no saved copy. */
  async #knownIndex(): Promise<JavaRuntimeIndex> {
    try {
      const index = await this.#index.get('', {}, () => this.#fetchIndex());
      this.#unreachable = undefined;
      return index;
    } catch (error) {
      this.#unreachable = error;
      log.debug('The list of runtimes is unknown:', errorMessage(error));
      return {};
    }
  }

  async #fetchIndex(): Promise<JavaRuntimeIndex> {
    const saved = path.join(this.#folders.root, 'runtime-manifest.json');
    try {
      const index = readIndex(await fetchJson(endpointTable.JAVA_RUNTIME_MANIFEST_URL));
      if (!index) throw new Error('The answer is no list of runtimes');
      saveCopy(saved, index);
      return index;
    } catch (error) {
      const copy = readCopy(saved);
      if (!copy) throw error;
      return copy;
    }
  }
}

/** The name in the vendor's lists, which know neither our older Java 8 nor the ending "@intel". */
function publishedName(component: string): string {
  return componentOf(ordinaryRuntime(component));
}

/** Skips entries of an unknown form: the list may get new ones. */
function readIndex(value: unknown): JavaRuntimeIndex | undefined {
  if (!isJsonObject(value)) return undefined;
  const platforms = Object.entries(value).flatMap(([key, runtimes]) =>
    isJsonObject(runtimes) ? [[key, readRuntimes(runtimes)] as const] : [],
  );
  return platforms.length > 0 ? Object.fromEntries(platforms) : undefined;
}

function readRuntimes(runtimes: Record<string, unknown>): Record<string, JavaRuntimeInfo[]> {
  return Object.fromEntries(
    Object.entries(runtimes).flatMap(([component, offers]) =>
      Array.isArray(offers) ? [[component, offers.filter(isRuntimeInfo)]] : [],
    ),
  );
}

function isRuntimeInfo(value: unknown): value is JavaRuntimeInfo {
  if (!isJsonObject(value)) return false;
  const { manifest, version } = value;
  return (
    isJsonObject(manifest) &&
    typeof manifest.url === 'string' &&
    isJsonObject(version) &&
    typeof version.name === 'string'
  );
}

function saveCopy(file: string, index: JavaRuntimeIndex): void {
  try {
    writeJsonAtomic(file, index);
  } catch (error) {
    log.debug('The list of runtimes could not be saved:', errorMessage(error));
  }
}

function readCopy(file: string): JavaRuntimeIndex | undefined {
  try {
    return readIndex(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    // Without a copy, the caller throws the error of the failed request.
    return undefined;
  }
}

async function seedFile(file: ListedFile, from: string, to: string): Promise<boolean> {
  const source = safeJoinInside(from, file.path);
  const target = safeJoinInside(to, file.path);
  if ((await isFile(target, file)) || !(await isFile(source, file))) return false;
  await mkdir(path.dirname(target), { recursive: true });
  await replaceFile(target, async (temporary) => {
    await copyFile(source, temporary);
    if (file.executable) await chmod(temporary, 0o755);
  });
  return true;
}

async function isFile(file: string, { raw }: ListedFile): Promise<boolean> {
  const facts = await stat(file).catch(() => undefined);
  return facts?.size === raw.size && (await sha1File(file)) === raw.sha1.toLowerCase();
}
