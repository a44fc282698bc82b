import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isFresh } from '../../../bridge/is-fresh.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLogger } from '../../base/log.ts';
import { netFetch } from '../../base/network/net-fetch.ts';
import { service } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { REMOTE_IMAGE_CACHE_DIR } from '../../core/paths.ts';
import { downscaleImage, planImageResize } from './downscale-image.ts';
import { IMAGE_SCHEME } from './stored-icon-url.ts';

const log = createLogger('Content/Images');

const MiB = 1024 * 1024;
const MAX_BYTES = { asIs: 8 * MiB, toScale: 32 * MiB };
const MEMORY_BYTES = 48 * MiB;
const MAX_WIDTH = 4096;
const FAILURE_PAUSE_MS = 300_000;
const REFRESH_AGE_MS = 604_800_000;
const SILENCE_MS = 30_000;

export interface RemoteImageRequest {
  remote: string;
  /** In pixels. */
  maxWidth?: number;
  /** Stores the picture on disk, so that it is there when the launcher starts again. */
  persist: boolean;
}

/** Null unless `url` asks for a remote picture that has an https address. */
export function parseRemoteImageUrl(url: string): RemoteImageRequest | null {
  if (!url.startsWith(`${IMAGE_SCHEME}://remote/`)) return null;
  const query = URL.parse(url)?.searchParams;
  const remote = URL.parse(query?.get('url') ?? '');
  if (!query || remote?.protocol !== 'https:') return null;
  const width = Number(query.get('w'));
  return {
    remote: remote.href,
    ...(Number.isInteger(width) && width > 0 && { maxWidth: Math.min(width, MAX_WIDTH) }),
    persist: query.get('p') === '1',
  };
}

/** Fetches pictures for the pages, scales them down and keeps them. */
export class RemoteImages {
  readonly #folder: string;
  readonly #clock: Clock;
  /** Oldest first. */
  readonly #memory = new Map<string, Buffer>();
  #memoryBytes = 0;
  readonly #failedAt = new Map<string, number>();
  readonly #shareFetch = singleFlight<Buffer | undefined>();

  constructor({ folder, clock = systemClock }: { folder: string; clock?: Clock }) {
    this.#folder = folder;
    this.#clock = clock;
  }

  /** Undefined when the picture can't be fetched. */
  async getRemoteImage(request: RemoteImageRequest): Promise<Buffer | undefined> {
    if (!request.persist) return this.#memory.get(keyOf(request)) ?? this.#fetchOnce(request);
    const stored = await this.#readStored(request);
    if (!stored) return this.#fetchOnce(request);
    if (!isFresh(stored.storedAt, REFRESH_AGE_MS, this.#clock.now())) {
      this.#fetchOnce(request).catch((error: unknown) =>
        log.debug(`Failed to refresh ${request.remote}:`, errorMessage(error)),
      );
    }
    return stored.bytes;
  }

  /**
   * Requests for the same picture share one fetch. A missing or unusable picture isn't fetched
   * again for `FAILURE_PAUSE_MS`; after a server or network error, the next request tries again.
   */
  async #fetchOnce(request: RemoteImageRequest): Promise<Buffer | undefined> {
    const key = keyOf(request);
    const failedAt = this.#failedAt.get(key) ?? -Infinity;
    if (isFresh(failedAt, FAILURE_PAUSE_MS, this.#clock.now())) return undefined;
    try {
      const bytes = await this.#shareFetch(() => this.#fetch(request), key);
      if (bytes) this.#failedAt.delete(key);
      else this.#failedAt.set(key, this.#clock.now());
      return bytes;
    } catch (error) {
      log.debug(`Fetch failed for ${request.remote}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  /** Undefined for a picture that is refused or unusable. Fails when the server can't be reached. */
  async #fetch(request: RemoteImageRequest): Promise<Buffer | undefined> {
    const { remote, maxWidth, persist } = request;
    const downloaded = await download(remote, maxWidth ? MAX_BYTES.toScale : MAX_BYTES.asIs);
    if (!downloaded) return undefined;
    const bytes = maxWidth ? await downscaleImage(downloaded, maxWidth) : downloaded;
    if (!bytes) {
      log.debug(`Refused oversized image ${remote}`);
      return undefined;
    }
    if (persist) await this.#store(request, bytes);
    else this.#remember(keyOf(request), bytes);
    return bytes;
  }

  #remember(key: string, bytes: Buffer): void {
    this.#memoryBytes += bytes.length - (this.#memory.get(key)?.length ?? 0);
    this.#memory.set(key, bytes);
    for (const [oldKey, old] of this.#memory) {
      if (this.#memoryBytes <= MEMORY_BYTES) return;
      if (oldKey === key) continue;
      this.#memory.delete(oldKey);
      this.#memoryBytes -= old.length;
    }
  }

  async #readStored(
    request: RemoteImageRequest,
  ): Promise<{ bytes: Buffer; storedAt: number } | undefined> {
    const { maxWidth } = request;
    const file = this.#fileOf(request);
    try {
      const [bytes, { mtimeMs }] = await Promise.all([readFile(file), stat(file)]);
      // An earlier version may have stored a picture that is refused now.
      const isRefused = maxWidth && planImageResize(bytes, maxWidth) === 'refuse';
      return bytes.length > 0 && !isRefused ? { bytes, storedAt: mtimeMs } : undefined;
    } catch {
      // The picture isn't stored yet, or is unreadable: the caller fetches it.
      return undefined;
    }
  }

  async #store(request: RemoteImageRequest, bytes: Buffer): Promise<void> {
    const file = this.#fileOf(request);
    try {
      await mkdir(path.dirname(file), { recursive: true });
      await replaceFile(file, (temporary) => writeFile(temporary, bytes));
    } catch (error) {
      log.warn(`Failed to persist ${request.remote}:`, error);
    }
  }

  #fileOf(request: RemoteImageRequest): string {
    const name = createHash('sha1').update(baseKeyOf(request)).digest('hex');
    return path.join(this.#folder, name.slice(0, 2), name);
  }
}

/** Undefined for a missing, empty or too large picture. Fails when the server has a fault. */
async function download(address: string, maxBytes: number): Promise<Buffer | undefined> {
  const response = await netFetch(address, {
    cache: 'no-store',
    headersTimeoutMs: SILENCE_MS,
    idleTimeoutMs: SILENCE_MS,
  });
  if (response.ok) {
    const bytes = await response.bytesUpTo(maxBytes);
    return bytes?.length ? bytes : undefined;
  }
  await response.discard();
  if (response.status >= 500) throw new Error(`HTTP ${response.status}`);
  log.debug(`Fetch returned ${response.status} for ${address}`);
  return undefined;
}

function keyOf(request: RemoteImageRequest): string {
  return `${request.persist ? 'disk' : 'session'}|${baseKeyOf(request)}`;
}

function baseKeyOf({ maxWidth = 0, remote }: RemoteImageRequest): string {
  return `${maxWidth}|${remote}`;
}

export const getRemoteImages = service(() => new RemoteImages({ folder: REMOTE_IMAGE_CACHE_DIR }));
