import type {
  UpdateChannel,
  UpdateLockState,
  UpdaterErrorStage,
  UpdaterPhase,
  UpdaterStatus,
} from '../../../bridge/records/updater.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { broadcastToWindows } from '../bridge.ts';
import type { AppUpdater } from './app-updater.ts';
import { AutoRestart } from './auto-restart.ts';
import {
  downloadPageFor,
  feedsFor,
  isChannelSwitchAllowed,
  isOlder,
  macDownloadUrl,
} from './channels.ts';
import { InstallAttempts } from './install-attempts.ts';
import { findNewestRelease, type FetchManifest } from './release-lookup.ts';
import type { ReleaseManifest } from './release-manifest.ts';
import type { Release } from './release.ts';
import { evaluateUpdateLock } from './update-lock.ts';
import { classifyUpdaterError } from './updater-errors.ts';
import type { UpdaterState, UpdaterStateFile } from './updater-state.ts';

const log = createLogger('Updater');

const HOUR_MS = 60 * 60 * 1000;
/** Whoever was away for so long should not have to play with an old version. */
const LONG_ABSENCE_MS = 14 * 24 * HOUR_MS;

type UpdaterError = Pick<UpdaterStatus, 'errorMessage' | 'errorKind' | 'errorStage'>;
const NO_ERROR: UpdaterError = { errorMessage: null, errorKind: null, errorStage: null };

export interface UpdateManagerOptions {
  version: string;
  stateFile: UpdaterStateFile;
  /** None: this copy is updated where it came from, or the maker publishes no signed releases. */
  updater: AppUpdater | undefined;
  clock: Clock;
  fetchManifest: FetchManifest;
  /** A restart would break something off. */
  isWorkGoingOn: () => boolean;
  whenIdle: (run: () => void) => void;
  /** A game doesn't hold it up. Answers whether something else does. */
  whenDone: (run: () => void) => boolean;
  isPlaying: () => boolean;
  hasUnseenCrash: () => boolean;
  restart: () => void;
  openPage: (address: string) => void;
}

/** Decides when to look for a new version, when to install it, and what the windows hear of it. */
export class UpdateManager {
  readonly #options: UpdateManagerOptions;
  readonly #updater: AppUpdater | undefined;
  readonly #clock: Clock;
  readonly #version: string;
  readonly #autoRestart: AutoRestart;
  readonly #state: UpdaterState;
  readonly #attempts: InstallAttempts;
  #phase: UpdaterPhase = 'idle';
  #error = NO_ERROR;
  #lockState: UpdateLockState = { locked: false, reason: 'none' };
  /** Its version is empty while nobody knows. */
  #latest: Omit<ReleaseManifest, 'channel'>;
  #macDownloadUrl: string | undefined;
  #progress = 0;
  #lastCheckAttemptAt = 0;
  #nextCheckAt = 0;
  #isFirstCheckOver = false;
  #isFirstCheckLeftOut = false;
  #hasStarted = false;
  #hasShownScreen = false;
  #hasHeardFromMaker = false;
  #isRelaunchedUnattended = false;
  #isRestartWaiting = false;
  /** Once a release is there, the program restarts by itself. */
  #restartsByItself = false;
  #downloadedVersion: string | undefined;
  /** The next release is installed although earlier attempts did not take. */
  #isInstallForced = false;
  /** The one automatic recovery was spent on it. */
  #recoveredVersion = '';
  #purge: Promise<void> = Promise.resolve();

  constructor(options: UpdateManagerOptions) {
    this.#options = options;
    this.#updater = options.updater;
    this.#clock = options.clock;
    this.#version = options.version;
    this.#state = options.stateFile.load();
    this.#attempts = new InstallAttempts(this.#state);
    const { lastKnownLatestVersion, lastKnownMinimumSupportedVersion } = this.#state;
    this.#latest = {
      latest: lastKnownLatestVersion,
      minimumSupportedVersion: lastKnownMinimumSupportedVersion,
    };
    this.#autoRestart = new AutoRestart({
      clock: options.clock,
      isWorkGoingOn: options.isWorkGoingOn,
      whenIdle: options.whenIdle,
      isUnwelcome: () => !this.#lockState.locked && options.hasUnseenCrash(),
      restart: () => this.installAndRestart({ unattended: true }),
      onChange: () => this.#sendStatus(),
    });
    if (this.isDisabled) {
      this.#phase = 'disabled';
      this.#isFirstCheckOver = true;
    } else {
      this.#recomputeLock();
    }
  }

  get isDisabled(): boolean {
    return this.#updater === undefined;
  }

  /** In this run the player has got beyond the loading screen, and the maker has answered lately. */
  get works(): boolean {
    return this.#hasShownScreen && this.#lockState.reason !== 'stale';
  }

  /** In this run. A version that doesn't could never be replaced by a better one. */
  get hasHeardFromMaker(): boolean {
    return this.#hasHeardFromMaker;
  }

  reportScreen(): void {
    this.#hasShownScreen = true;
  }

  /** Once, at the start of the program. */
  async start({ autoLaunchEnabled }: { autoLaunchEnabled: boolean }): Promise<void> {
    const updater = this.#updater;
    if (this.#hasStarted || !updater) return;
    this.#hasStarted = true;
    updater.on('available', (release) => this.#releaseFound(release));
    updater.on('notAvailable', () => this.#changePhase('up-to-date'));
    updater.on('progress', (progress) => this.#downloadGoesOn(progress));
    updater.on('downloaded', (version) => this.#releaseDownloaded(version));
    updater.on('error', (error) => this.#updaterFailed(error));
    this.#poll();

    const { lastStartedAt } = this.#state;
    const now = this.#clock.now();
    this.#state.lastStartedAt = Math.max(lastStartedAt, now);
    this.#isRelaunchedUnattended = this.#state.unattendedRestartVersion === this.#version;
    this.#state.unattendedRestartVersion = '';
    const missing = this.#attempts.findMissing(this.#version);
    // Without the folder of the failed version, only a new download can lie there, which is to go on.
    if (missing && updater.has(missing)) {
      this.#purgeCache(`install of ${missing} did not stick`);
    }
    this.#save();

    const wasAway = lastStartedAt > 0 && now - lastStartedAt > LONG_ABSENCE_MS;
    const isBehind = isOlder(this.#version, this.#latest.latest);
    this.#restartsByItself = autoLaunchEnabled || wasAway || isBehind;
    const kind = this.#restartsByItself ? 'eager check + auto-restart' : 'standard check';
    log.info(`start() → ${kind}`, { autoLaunchEnabled, wasAway, isBehind });
    await this.checkBesides();
  }

  /** True once, when this run follows a restart that nobody asked for: it must not take the focus. */
  consumeUnattendedRelaunch(): boolean {
    const isUnattended = this.#isRelaunchedUnattended;
    this.#isRelaunchedUnattended = false;
    return isUnattended;
  }

  getState(): UpdaterStatus {
    const { channel, lastVerifiedAt, installedAt } = this.#state;
    const { latest, minimumSupportedVersion, notes, releasedAt } = this.#latest;
    return {
      currentVersion: this.#version,
      latestVersion: latest || null,
      minimumSupportedVersion: minimumSupportedVersion || null,
      lockState: this.#lockState,
      phase: this.#phase,
      channel,
      lastVerifiedAt,
      lastCheckAttemptAt: this.#lastCheckAttemptAt,
      nextCheckAt: this.#nextCheckAt,
      installedAt,
      downloadProgress: this.#progress,
      macManualDownloadUrl: this.#macDownloadUrl ?? null,
      ...this.#error,
      autoRestartAt: this.#autoRestart.endsAt,
      readOnlyInstall: false,
      latestNotes: notes ?? null,
      latestReleasedAt: releasedAt ?? null,
      disabled: this.isDisabled,
      // Pages wait for it.
      initialCheckCompleted: this.#isFirstCheckOver || this.#isFirstCheckLeftOut,
    };
  }

  /**
   * For checks that the player hasn't asked for. A download would disturb a match, and after the
   * last game there is a look anyway.
   */
  async checkBesides(): Promise<void> {
    if (this.#options.isPlaying()) this.#isFirstCheckLeftOut = true;
    else await this.checkNow();
  }

  /** With `force` another version counts as new also when it is older. Never fails. */
  async checkNow({ force = false } = {}): Promise<UpdaterStatus> {
    const updater = this.#updater;
    if (!updater) return this.getState();
    this.#lastCheckAttemptAt = this.#clock.now();
    await this.#purge;
    this.#setPhase('checking');
    updater.allowDowngrade = force;
    try {
      await this.#check(updater, force);
    } catch (error) {
      log.warn('Manifest check failed:', error);
      this.#recordError(error, 'check');
    }
    this.#isFirstCheckOver = true;
    this.#recomputeLock();
    this.#sendStatus();
    return this.getState();
  }

  async downloadAndInstall(): Promise<void> {
    if (!this.#updater) return;
    this.#progress = 0;
    this.#changePhase('downloading');
    try {
      await this.#updater.downloadUpdate();
    } catch (error) {
      log.error('downloadUpdate failed:', errorMessage(error));
      this.#downloadedVersion = undefined;
      if (this.#phase === 'downloading') this.#recordError(error, 'download');
    }
  }

  /**
   * Answers before it happens: whether it waits for what it would break off. A game doesn't hold back a
   * player who asks for it.
   */
  installAndRestart({ unattended = false } = {}): boolean {
    if (!this.#updater) return false;
    this.#autoRestart.cancel();
    this.#isRestartWaiting ||= this.#options.whenDone(() => {
      this.#isRestartWaiting = false;
      const version = this.#downloadedVersion ?? this.#latest.latest;
      this.#attempts.begin(version);
      this.#state.unattendedRestartVersion = unattended ? version : '';
      this.#save();
      this.#clock.after(0, () => this.#install());
    });
    return this.#isRestartWaiting;
  }

  /** The program is about to end. What didn't take several times waits for the player. */
  installOnQuit(): void {
    const version = this.#updater?.staged;
    if (!version || this.#attempts.isStuck(version)) return;
    this.#attempts.begin(version);
    this.#save();
    this.#updater!.install();
  }

  /** This version has worked for a while. */
  async confirmVersion(): Promise<void> {
    this.#attempts.confirm(this.#version);
    this.#save();
    try {
      await this.#updater?.removeOldVersions();
    } catch (error) {
      log.warn('Failed to remove old versions:', errorMessage(error));
    }
  }

  cancelAutoRestart(): UpdaterStatus {
    if (this.#autoRestart.isPlanned) {
      log.info('Automatic restart deferred by the user');
      this.#autoRestart.cancel();
      this.#restartsByItself = false;
      this.#sendStatus();
    }
    return this.getState();
  }

  async clearCacheAndRetry(): Promise<UpdaterStatus> {
    if (this.isDisabled || this.#phase === 'downloading') return this.getState();
    this.#forgetDownload('user requested');
    this.#attempts.clear();
    this.#save();
    return this.checkNow();
  }

  /** Also when earlier attempts did not take. */
  async retryInstall(): Promise<UpdaterStatus> {
    if (this.isDisabled || this.#phase === 'downloading') return this.getState();
    this.#isInstallForced = true;
    this.#forgetDownload('user retried install');
    return this.checkNow();
  }

  async setChannel(channel: UpdateChannel): Promise<UpdaterStatus> {
    const current = this.#state.channel;
    if (!isChannelSwitchAllowed(current, channel)) {
      log.warn(`Channel switch rejected (${current} -> ${channel} not allowed)`);
      return this.getState();
    }
    if (channel !== current) {
      log.info(`Switching channel ${current} -> ${channel}`);
      this.#state.channel = channel;
      this.#save();
    }
    return this.checkNow({ force: channel !== current });
  }

  /** Removes a release that was downloaded and not installed. */
  async clearStagedUpdate(): Promise<void> {
    if (this.isDisabled || this.#phase === 'downloading') return;
    this.#forgetDownload('clear all cached data');
    if (this.#phase === 'downloaded') this.#setPhase('idle');
    this.#sendStatus();
    await this.#purge;
  }

  openManualDownload(): void {
    const address = this.#macDownloadUrl ?? downloadPageFor(this.#state.channel);
    if (address) this.#options.openPage(address);
  }

  #poll(): void {
    const next = (): number => (this.#nextCheckAt = this.#clock.now() + HOUR_MS);
    next();
    this.#clock.every(HOUR_MS, () => {
      next();
      void this.checkBesides();
    });
  }

  async #check(updater: AppUpdater, force: boolean): Promise<void> {
    const wanted = this.#state.channel;
    const { channel, manifest, offered } = await findNewestRelease(
      wanted,
      this.#version,
      this.#options.fetchManifest,
    );
    // Otherwise the player may have chosen another one meanwhile.
    if (channel !== wanted) this.#state.channel = channel;
    this.#takeManifest(manifest);
    if (offered) {
      log.info(`Cross-channel offer: stable ${offered.latest}`);
      this.#latest = { ...offered, minimumSupportedVersion: manifest.minimumSupportedVersion };
    }

    const { latest } = this.#latest;
    if (this.#downloadedVersion === latest && !force && !offered) {
      if (this.#attempts.isStuck(latest)) this.#reportStuckInstall(latest);
      else this.#setPhase('downloaded');
    } else if (isOlder(this.#version, latest) || force || offered) {
      await this.#askFeeds(updater, feedsFor(offered ? 'stable' : channel, latest));
    } else {
      this.#setPhase('up-to-date');
    }
  }

  #takeManifest(manifest: ReleaseManifest): void {
    this.#hasHeardFromMaker = true;
    this.#latest = manifest;
    this.#state.lastKnownLatestVersion = manifest.latest;
    this.#state.lastKnownMinimumSupportedVersion = manifest.minimumSupportedVersion ?? '';
    this.#options.stateFile.recordVerification(this.#state);
    this.#recomputeLock();
  }

  async #askFeeds(updater: AppUpdater, feeds: string[]): Promise<void> {
    updater.allowPrerelease = this.#state.channel !== 'stable';
    let failure: unknown = new Error('No address is known for releases');
    for (const [at, feed] of feeds.entries()) {
      updater.feed = feed;
      try {
        await updater.checkForUpdates();
        return;
      } catch (error) {
        log.warn(`checkForUpdates failed on feed ${at + 1}/${feeds.length}:`, errorMessage(error));
        failure = error;
      }
    }
    this.#recordError(failure, 'check');
  }

  #releaseFound(release: Release): void {
    this.#latest = { ...this.#latest, latest: release.version };
    if (platformInfo.isMacOS) {
      this.#macDownloadUrl = macDownloadUrl(release, this.#state.channel);
    }
    this.#setPhase('available');
    this.#recomputeLock();
    this.#sendStatus();
    if (!this.#lockState.locked) {
      broadcastToWindows('updater:auto-download-started', { version: release.version });
    }
  }

  #downloadGoesOn(progress: { percent: number; bytesPerSecond: number }): void {
    this.#progress = Math.round(progress.percent);
    if (this.#phase !== 'downloading' && this.#phase !== 'downloaded') {
      this.#changePhase('downloading');
    }
    broadcastToWindows('updater:download-progress', progress);
  }

  #releaseDownloaded(version: string): void {
    this.#downloadedVersion = version;
    const isForced = this.#isInstallForced;
    this.#isInstallForced = false;
    if (this.#attempts.isStuck(version) && !isForced) {
      this.#reportStuckInstall(version);
      return;
    }
    this.#changePhase('downloaded');
    broadcastToWindows('updater:downloaded', { version });
    const { locked } = this.#lockState;
    // One that has failed is tried again when the player quits, not while he plays.
    const restartsByItself = this.#restartsByItself && !this.#attempts.hasFailed(version);
    if (locked || isForced || restartsByItself) {
      this.#autoRestart.plan({ immediately: locked });
    }
  }

  #updaterFailed(error: unknown): void {
    log.warn('autoUpdater error:', errorMessage(error));
    // A check reports its own failure.
    if (this.#phase === 'checking') return;
    const stages: Partial<Record<UpdaterPhase, UpdaterErrorStage>> = {
      downloading: 'download',
      downloaded: 'install',
    };
    this.#recordError(error, stages[this.#phase] ?? 'check');
  }

  #install(): void {
    try {
      if (!this.#updater?.install()) throw new Error('No release is ready to be installed');
      this.#options.restart();
    } catch (error) {
      log.error('quitAndInstall failed:', error);
      this.#recordError(error, 'install');
    }
  }

  #forgetDownload(reason: string): void {
    this.#autoRestart.cancel();
    this.#downloadedVersion = undefined;
    this.#purgeCache(reason);
  }

  #purgeCache(reason: string): void {
    log.info(`Removing downloaded releases (${reason})`);
    this.#purge = this.#updater!.clear().catch((error: unknown) => {
      log.warn('Failed to remove downloaded releases:', errorMessage(error));
    });
  }

  #reportStuckInstall(version: string): void {
    const message = `${this.#attempts.count} install attempts for ${version} did not stick`;
    log.warn(`Skipping auto-restart: ${message}`);
    this.#recoveredVersion = version;
    this.#setPhase('error');
    this.#error = {
      errorMessage: message,
      errorKind: 'install-failed',
      errorStage: 'install',
    };
    this.#sendStatus();
  }

  #recordError(error: unknown, errorStage: UpdaterErrorStage): void {
    this.#isInstallForced = false;
    const errorKind = classifyUpdaterError(error);
    const canRecover = errorStage !== 'check' && !['network', 'disk'].includes(errorKind);
    if (canRecover && this.#recover(error, errorStage)) return;
    this.#setPhase('error');
    this.#error = { errorMessage: errorMessage(error), errorKind, errorStage };
    this.#sendStatus();
  }

  /** Tries once more for each version, from the beginning. */
  #recover(error: unknown, stage: UpdaterErrorStage): boolean {
    const { latest: version } = this.#latest;
    if (version === '' || version === this.#recoveredVersion) return false;
    this.#recoveredVersion = version;
    const reason = errorMessage(error);
    log.warn(`${stage} failed for ${version} (${reason}); purging updater cache and retrying`);
    this.#changePhase('checking');
    void this.clearCacheAndRetry();
    return true;
  }

  #recomputeLock(): void {
    const { installedAt, lastVerifiedAt, hasEverVerified } = this.#state;
    const lockState = evaluateUpdateLock({
      now: this.#clock.now(),
      version: this.#version,
      latestVersion: this.#latest.latest,
      minimumSupportedVersion: this.#latest.minimumSupportedVersion,
      installedAt,
      lastVerifiedAt,
      hasEverVerified,
      isFirstCheckOver: this.#isFirstCheckOver,
    });
    const { locked, reason } = this.#lockState;
    if (lockState.locked === locked && lockState.reason === reason) return;
    this.#lockState = lockState;
    log.info('Lock state changed', lockState);
    broadcastToWindows('updater:lock-state-changed', lockState);
  }

  #changePhase(phase: UpdaterPhase): void {
    this.#setPhase(phase);
    this.#sendStatus();
  }

  #setPhase(phase: UpdaterPhase): void {
    this.#phase = phase;
    if (phase !== 'error') this.#error = NO_ERROR;
  }

  #sendStatus(): void {
    broadcastToWindows('updater:status-changed', this.getState());
  }

  #save(): void {
    this.#options.stateFile.save(this.#state);
  }
}
