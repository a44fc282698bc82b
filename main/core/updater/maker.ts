import type { UpdateChannel, UpdateLockState } from '../../../bridge/records/updater.ts';
import type { Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows } from '../bridge.ts';
import { evaluateCrossChannelOffer, isOlder } from './channels.ts';
import { ManifestHttpError, type ReleaseManifest } from './release-manifest.ts';
import { evaluateUpdateLock } from './update-lock.ts';
import type { UpdaterState, UpdaterStateFile } from './updater-state.ts';

const log = createLogger('Updater');

export type FetchManifest = (channel: UpdateChannel) => Promise<ReleaseManifest>;

export interface MakerOptions {
  /** The running version. */
  version: string;
  state: UpdaterState;
  stateFile: UpdaterStateFile;
  clock: Clock;
  fetchManifest: FetchManifest;
}

/** Asks the launcher's maker for the newest release, and decides whether the player must update. */
export class Maker {
  readonly #options: MakerOptions;
  /** Undefined until the maker has answered in this run. */
  #heard: ReleaseManifest | undefined;
  #lock: UpdateLockState = { locked: false, reason: 'none' };

  constructor(options: MakerOptions) {
    this.#options = options;
  }

  /** Whether the maker has answered in this run. */
  get hasAnswered(): boolean {
    return this.#heard !== undefined;
  }

  /** The update server's last answer, even from an earlier run. Without one, its versions are ''. */
  get manifest(): ReleaseManifest {
    const { lastKnownLatestVersion, lastKnownMinimumSupportedVersion } = this.#options.state;
    const stored = {
      latest: lastKnownLatestVersion,
      minimumSupportedVersion: lastKnownMinimumSupportedVersion,
    };
    return this.#heard ?? stored;
  }

  /** Whether the player must update before he can go on. */
  get lock(): UpdateLockState {
    return this.#lock;
  }

  /**
   * Asks for the newest release of the player's channel; fails when no answer comes. Returns whether
   * the stable release is offered in its place.
   */
  async ask(): Promise<boolean> {
    const { version, state, stateFile, fetchManifest } = this.#options;
    const wanted = state.channel;
    const { channel, manifest, offered } = await fetchNewest(wanted, version, fetchManifest);
    // An unchanged channel isn't written back: the player may have chosen another one meanwhile.
    if (channel !== wanted) state.channel = channel;
    state.lastKnownLatestVersion = manifest.latest;
    state.lastKnownMinimumSupportedVersion = manifest.minimumSupportedVersion ?? '';
    stateFile.recordVerification(state);
    this.#heard = manifest;
    this.updateLock();
    if (!offered) return false;
    log.info(`Cross-channel offer: stable ${offered.latest}`);
    this.#heard = { ...offered, minimumSupportedVersion: manifest.minimumSupportedVersion };
    return true;
  }

  /** Takes the version of a found release as the latest, even if the manifest names another one. */
  releaseFound(version: string): void {
    this.#heard = { ...this.manifest, latest: version };
    this.updateLock();
  }

  /**
   * Decides whether the player must update. With `isFirstCheckOver`, he must also update if the
   * maker has never answered, not even in an earlier run. Calls without it would lift that lock
   * again: after the first check, they may only follow an answer of the maker.
   */
  updateLock({ isFirstCheckOver = false } = {}): void {
    const { version, state, clock } = this.#options;
    const { latest, minimumSupportedVersion } = this.manifest;
    const lock = evaluateUpdateLock({
      ...state,
      now: clock.now(),
      version,
      latestVersion: latest,
      minimumSupportedVersion,
      isFirstCheckOver,
    });
    if (lock.locked === this.#lock.locked && lock.reason === this.#lock.reason) return;
    this.#lock = lock;
    log.info('Lock state changed', lock);
    broadcastToWindows('updater:lock-state-changed', lock);
  }
}

interface Answer {
  /** "stable" when the channel that was asked for no longer exists. */
  channel: UpdateChannel;
  manifest: ReleaseManifest;
}

/**
 * Asks for the channel's newest release, and also for the newest stable one. The stable release is
 * `offered` only if it is newer than the installed one and the channel's.
 */
async function fetchNewest(
  wanted: UpdateChannel,
  installed: string,
  fetchManifest: FetchManifest,
): Promise<Answer & { offered: ReleaseManifest | undefined }> {
  const fetchingStable = wanted === 'stable' ? undefined : fetchStable(fetchManifest);
  const answer = await fetchOrReturnToStable(wanted, fetchManifest);
  const stable = await fetchingStable;
  return {
    ...answer,
    offered: stable && isOffered(stable, answer, installed) ? stable : undefined,
  };
}

async function fetchStable(fetchManifest: FetchManifest): Promise<ReleaseManifest | undefined> {
  try {
    return await fetchManifest('stable');
  } catch (error) {
    log.warn('Cross-channel stable check failed (non-fatal):', error);
    return undefined;
  }
}

async function fetchOrReturnToStable(
  channel: UpdateChannel,
  fetchManifest: FetchManifest,
): Promise<Answer> {
  try {
    return { channel, manifest: await fetchManifest(channel) };
  } catch (error) {
    const isGone = error instanceof ManifestHttpError && error.status === 404;
    if (!isGone || channel === 'stable') throw error;
    log.warn(`Channel "${channel}" manifest 404'd from all sources; reverting to stable`);
    return { channel: 'stable', manifest: await fetchManifest('stable') };
  }
}

function isOffered(
  stable: ReleaseManifest,
  { channel, manifest }: Answer,
  installed: string,
): boolean {
  if (channel === 'nightly' && isOlder(installed, manifest.latest)) return false;
  const { offer, reason } = evaluateCrossChannelOffer({
    channel,
    installed,
    latest: manifest.latest,
    latestStable: stable.latest,
    minimumSupported: manifest.minimumSupportedVersion,
  });
  if (!offer && reason !== 'on-stable' && reason !== 'not-newer-than-channel') {
    log.info(`Cross-channel offer skipped (${reason})`);
  }
  return offer;
}
