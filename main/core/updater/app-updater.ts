import { existsSync } from 'node:fs';
import path from 'node:path';
import { gt, prerelease } from 'semver';
import { fileDigest } from '../../base/files/hash.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { streamToFileWithRetry } from '../../base/network/stream-to-file.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { Emitter } from '../../platform/emitter.ts';
import type { Installation } from '../../platform/installation.ts';
import type { Unsubscribe } from '../../platform/platform.ts';
import { isOlder } from './channels.ts';
import { readRelease, releaseFileName, type Release } from './release.ts';
import { removeVersions, unpackVersion } from './unpack-version.ts';

const log = createLogger('Updater/AutoUpdater');

interface UpdaterEvents {
  available: (release: Release) => void;
  notAvailable: () => void;
  progress: (progress: { percent: number; bytesPerSecond: number }) => void;
  /** The release can be installed now. */
  downloaded: (version: string) => void;
  error: (error: unknown) => void;
}

/**
 * Finds the release of a feed, downloads and checks it, and unpacks it beside the running version.
 * `install` makes the new version start next time.
 */
export class AppUpdater {
  /** The address of the folder that holds a release's files. */
  feed = '';
  allowDowngrade = false;
  allowPrerelease = false;
  readonly #installation: Installation;
  readonly #version: string;
  readonly #publicKey: string;
  readonly #cacheDir: string;
  readonly #events = new Emitter<UpdaterEvents>();
  readonly #downloads = singleFlight<void>();
  #found: { release: Release; feed: string } | undefined;
  #staged: string | undefined;

  constructor(options: {
    installation: Installation;
    version: string;
    /** The public half of the key that signs releases. */
    publicKey: string;
    cacheDir: string;
  }) {
    this.#installation = options.installation;
    this.#version = options.version;
    this.#publicKey = options.publicKey;
    this.#cacheDir = options.cacheDir;
  }

  on<E extends keyof UpdaterEvents>(event: E, listener: UpdaterEvents[E]): Unsubscribe {
    return this.#events.on(event, listener);
  }

  /** Starts the download if the release may replace this version. Fails on a wrong signature. */
  async checkForUpdates(): Promise<void> {
    const { feed } = this;
    const name = releaseFileName(process.platform, process.arch);
    const description = await fetchJson(new URL(name, feed).href, { cache: 'no-store' });
    const release = readRelease(name, description, this.#publicKey);
    if (!this.#isWanted(release.version)) {
      this.#events.emit('notAvailable');
      return;
    }
    log.info(`Found version ${release.version}`);
    this.#found = { release, feed };
    this.#events.emit('available', release);
    // The `error` event reports a failure.
    this.downloadUpdate().catch(() => {});
  }

  /** A call during a download waits for that download. */
  downloadUpdate(): Promise<void> {
    return this.#downloads(async () => {
      try {
        await this.#download();
      } catch (error) {
        this.#events.emit('error', error);
        throw error;
      }
    });
  }

  /** Whether a version lies unpacked beside the running one. */
  has(version: string): boolean {
    return this.#installation.has(version);
  }

  /** The release that waits for its installation. Another user's update may have removed it. */
  get staged(): string | undefined {
    return this.#staged && this.#installation.has(this.#staged) ? this.#staged : undefined;
  }

  /** Lets the waiting release run from the next start on. Returns whether there was one. */
  install(): boolean {
    const version = this.staged;
    if (!version) return false;
    const { current } = this.#installation;
    // If the player has unpacked a newer version over the running one, that newer one starts next.
    if (current !== this.#version && isOlder(version, current)) return true;
    this.#installation.activate(version);
    log.info(`Version ${version} starts from now on`);
    this.#staged = undefined;
    return true;
  }

  /** Deletes what was downloaded: archives, and unpacked versions that nobody needs. */
  async clear(): Promise<void> {
    this.#staged = undefined;
    await removeAll(this.#cacheDir);
    await this.#removeVersions((version) => version !== this.#version);
  }

  /** Called when the running version has proved to work. Deletes the older ones. */
  removeOldVersions(): Promise<void> {
    this.#installation.confirm();
    return this.#removeVersions((version) => isOlder(version, this.#version));
  }

  async #removeVersions(isUnwanted: (version: string) => boolean): Promise<void> {
    await removeVersions(
      this.#installation.versionsDir,
      (name) => !this.#installation.isNeeded(name) && isUnwanted(name),
    );
  }

  #isWanted(version: string): boolean {
    if (version === this.#version) return false;
    if (prerelease(version) && !this.allowPrerelease) return false;
    return this.allowDowngrade || gt(version, this.#version);
  }

  async #download(): Promise<void> {
    if (!this.#found) throw new Error('No release was found');
    const { release, feed } = this.#found;
    const { version } = release;
    this.#report(0);
    // An earlier run or another user's launcher may have unpacked this version already.
    if (!this.#installation.has(version)) {
      const archive = await this.#fetchArchive(release, feed);
      await unpackVersion(archive, version, this.#installation.versionsDir);
      await removeAll(this.#cacheDir);
    }
    this.#staged = version;
    this.#events.emit('downloaded', version);
  }

  async #fetchArchive({ version, files }: Release, feed: string): Promise<string> {
    const file = files.find(({ url }) => url.endsWith('.zip'));
    if (!file) throw new Error(`The feed has no archive of version ${version}`);
    const archive = path.join(this.#cacheDir, `${version}.zip`);
    const sha512 = file.sha512.toLowerCase();
    // The archive may be left from an attempt that found no room on the disk to unpack it.
    if (existsSync(archive) && (await fileDigest(archive, 'sha512')) === sha512) return archive;
    const start = performance.now();
    let lastPercent = 0;
    /** The bytes that were already there from an earlier download that broke off. */
    let earlier: number | undefined;
    await streamToFileWithRetry(new URL(file.url, feed).href, archive, {
      sha512,
      onProgress: (received, total) => {
        earlier ??= received;
        const percent = total > 0 ? (received / total) * 100 : 0;
        if (Math.floor(percent) === lastPercent) return;
        lastPercent = Math.floor(percent);
        this.#report(percent, ((received - earlier) * 1000) / (performance.now() - start));
      },
    });
    return archive;
  }

  #report(percent: number, bytesPerSecond = 0): void {
    this.#events.emit('progress', { percent, bytesPerSecond });
  }
}
