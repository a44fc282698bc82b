import { valid } from 'semver';
import { setTimeout as sleep } from 'node:timers/promises';
import type { UpdateChannel } from '../../../bridge/records/updater.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { toFetchError } from '../../base/network/fetch-error.ts';
import { plainFetch } from '../../base/network/net-fetch.ts';
import { isUpdateChannel, manifestSources } from './channels.ts';

const log = createLogger('Updater/Manifest');

const TIMEOUT_MS = 10_000;
/** How long to wait before each attempt to fetch the manifest. */
const WAITS_MS = [0, 2000, 8000];

/** What the maker publishes of a channel's newest release. */
export interface ReleaseManifest {
  latest: string;
  /** Older versions must be updated before they can be used. */
  minimumSupportedVersion?: string;
  releasedAt?: string;
  notes?: string;
  channel?: UpdateChannel;
}

export class ManifestHttpError extends Error {
  override name = 'ManifestHttpError';
  readonly status: number;

  constructor(status: number) {
    super(`Manifest HTTP ${status}`);
    this.status = status;
  }
}

/**
 * Asks a channel's sources one after another. If all fail, only the failure of the last one decides
 * whether all are asked again: it must be a temporary one.
 */
export async function fetchReleaseManifest(
  channel: UpdateChannel,
  pause: (ms: number) => Promise<unknown> = (ms) => sleep(ms),
): Promise<ReleaseManifest> {
  let failure: unknown;
  for (const [at, wait] of WAITS_MS.entries()) {
    if (wait > 0) await pause(wait);
    try {
      return await fetchFromSources(channel);
    } catch (error) {
      if (!isRetryable(error)) throw error;
      log.warn(`Manifest fetch attempt ${at + 1}/${WAITS_MS.length} failed:`, error);
      failure = error;
    }
  }
  throw failure;
}

export function parseReleaseManifest(value: unknown, requested: UpdateChannel): ReleaseManifest {
  if (!isJsonObject(value)) throw new Error('Manifest is not a JSON object');
  const { latest, minimumSupportedVersion: minimum, releasedAt, notes, channel } = value;
  if (typeof latest !== 'string') throw new Error('Manifest missing "latest"');
  if (!valid(latest)) throw new Error(`Manifest "latest" is not valid semver: ${latest}`);
  const manifest: ReleaseManifest = { latest };
  if (typeof minimum === 'string') {
    if (valid(minimum)) manifest.minimumSupportedVersion = minimum;
    else log.warn('Dropping invalid minimumSupportedVersion:', minimum);
  }
  if (typeof releasedAt === 'string') manifest.releasedAt = releasedAt;
  if (typeof notes === 'string') manifest.notes = notes;
  if (isUpdateChannel(channel)) {
    manifest.channel = channel;
    if (channel !== requested) {
      log.warn(`Manifest channel "${channel}" does not match requested "${requested}"`);
    }
  }
  return manifest;
}

async function fetchFromSources(channel: UpdateChannel): Promise<ReleaseManifest> {
  let failure: unknown = new Error('No address is known for release manifests');
  for (const source of manifestSources(channel)) {
    try {
      return parseReleaseManifest(await fetchFresh(source), channel);
    } catch (error) {
      log.warn(`Manifest fetch failed from ${source}; trying next source:`, error);
      failure = error;
    }
  }
  throw failure;
}

async function fetchFresh(source: string): Promise<unknown> {
  // The time makes each address new, so no cache on the way answers with an old manifest.
  const response = await plainFetch(`${source}?ts=${Date.now()}`, {
    cache: 'no-store',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  if (response.ok) return response.json();
  await response.discard();
  throw new ManifestHttpError(response.status);
}

function isRetryable(error: unknown): boolean {
  if (error instanceof ManifestHttpError) return error.status >= 500;
  return isConnectionProblem(error);
}

/** Whether no answer came, or none in time. */
export function isConnectionProblem(error: unknown): boolean {
  if (error instanceof Error && /^(?:Abort|Timeout)Error$/.test(error.name)) return true;
  const { kind } = toFetchError(error);
  return kind === 'offline' || kind === 'timeout';
}
