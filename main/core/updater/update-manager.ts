import type {
  UpdateChannel,
  UpdaterErrorKind,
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
import {
  downloadPageFor,
  feedsFor,
  isChannelSwitchAllowed,
  isOlder,
  macDownloadUrl,
} from './channels.ts';
import { InstallAttempts } from './install-attempts.ts';
import { Maker, type FetchManifest } from './maker.ts';
import type { Release } from './release.ts';
import { UpdateRestart, type OngoingWork } from './update-restart.ts';
import { classifyUpdaterError } from './updater-errors.ts';
import type { UpdaterState, UpdaterStateFile } from './updater-state.ts';

const log = createLogger('Updater');

const HOUR_MS = 60 * 60 * 1000;
/** If the last start was this long ago, the program restarts by itself once it has an update. */
const LONG_ABSENCE_MS = 14 * 24 * HOUR_MS;

type Situation =
  | { phase: Exclude<UpdaterPhase, 'error'> }
  | {
      phase: 'error';
      errorMessage: string;
      errorKind: UpdaterErrorKind;
      errorStage: UpdaterErrorStage;
    };
const NO_ERROR = { errorMessage: null, errorKind: null, errorStage: null };

export interface UpdateManagerOptions extends OngoingWork {
  version: string;
  stateFile: UpdaterStateFile;
  /** Undefined for a copy that can't update itself, or whose maker publishes no signed releases. */
  updater: AppUpdater | undefined;
  clock: Clock;
  fetchManifest: FetchManifest;
  isPlaying: () => boolean;
  /** Whether no window can be shown, and the program only waits for its update before it ends. */
  hasFailedToShow: () => boolean;
  restart: () => void;
  openPage: (address: string) => void;
}

/**
 * Keeps this copy up to date, and tells the windows how far an update is. These are its steps, and
 * the methods stand in the same order:
 *
 * 1. **Start.** From now on there is a check every hour, and at each call of `checkUnasked`, such
 *    as when no game is running any more.
 * 2. **Check.** The maker tells which release is the newest. If the player doesn't have it, the
 *    updater looks for its files.
 * 3. **Found.** The updater downloads the release at once.
 * 4. **Downloaded.** The release waits until the player wants it, or until the program ends. If the
 *    player hadn't started the program for a long time, for example, it restarts by itself.
 * 5. **Installed.** The new version runs from the next start on. If it doesn't work, the old one runs
 *    again, and knows from the stored state that an attempt has failed.
 *
 * Below the methods for these steps are those for failures, then those for the player's other
 * wishes, and then those that tell other parts of the program about updates.
 */
export class UpdateManager {
  readonly #options: UpdateManagerOptions;
  readonly #updater: AppUpdater | undefined;
  readonly #state: UpdaterState;
  readonly #attempts: InstallAttempts;
  readonly #maker: Maker;
  readonly #restart: UpdateRestart;
  #situation: Situation = { phase: 'idle' };
  /** Values that only the windows need. */
  readonly #details = {
    lastCheckAttemptAt: 0,
    nextCheckAt: 0,
    downloadProgress: 0,
    macManualDownloadUrl: null as string | null,
  };
  #hasStarted = false;
  /** The loading screen waits for this. Also true if a running game prevents the first check. */
  #isFirstCheckOver = false;
  #hasShownScreen = false;
  #isRelaunchedUnattended = false;
  /** Whether the program restarts by itself as soon as a release is downloaded. */
  #restartsByItself = false;
  #downloadedVersion: string | undefined;
  /** The player wants the next download installed, however many attempts have failed. */
  #isInstallForced = false;
  /** The version downloaded anew after a failure. If it fails again, the player is told. */
  #recoveredVersion = '';
  /** The next check waits until dropped downloads are removed. */
  #removal: Promise<void> = Promise.resolve();

  constructor(options: UpdateManagerOptions) {
    this.#options = options;
    this.#updater = options.updater;
    this.#state = options.stateFile.load();
    this.#attempts = new InstallAttempts(this.#state);
    this.#maker = new Maker({ ...options, state: this.#state });
    this.#restart = new UpdateRestart({
      ...options,
      isLocked: () => this.#maker.lock.locked,
      install: (how) => this.#install(how),
      onChange: () => this.#sendStatus(),
    });
    if (this.#updater) {
      this.#maker.updateLock();
      this.#follow(this.#updater);
    } else {
      this.#situation = { phase: 'disabled' };
      this.#isFirstCheckOver = true;
    }
  }

  #follow(updater: AppUpdater): void {
    updater.on('notAvailable', () => this.#enter({ phase: 'up-to-date' }));
    updater.on('available', (release) => this.#releaseFound(release));
    updater.on('progress', (progress) => this.#downloadGoesOn(progress));
    updater.on('downloaded', (version) => this.#releaseDownloaded(version));
    updater.on('error', (error) => this.#updaterFailed(error));
  }

  /** Starts the checks for updates. Only the first call counts. */
  async start({ autoLaunchEnabled }: { autoLaunchEnabled: boolean }): Promise<void> {
    const updater = this.#updater;
    if (this.#hasStarted || !updater) return;
    this.#hasStarted = true;
    this.#checkEachHour();

    const { version, clock } = this.#options;
    const { lastStartedAt } = this.#state;
    const now = clock.now();
    this.#state.lastStartedAt = Math.max(lastStartedAt, now);
    this.#isRelaunchedUnattended = this.#state.unattendedRestartVersion === version;
    this.#state.unattendedRestartVersion = '';
    const missing = this.#attempts.findMissing(version);
    // Deletes a version that was installed but doesn't run, so that it is downloaded again. If the
    // version is gone already, nothing is deleted: its new download may be half done, and goes on.
    if (missing && updater.has(missing)) this.#dropDownload(`install of ${missing} did not stick`);
    this.#save();

    const wasAway = lastStartedAt > 0 && now - lastStartedAt > LONG_ABSENCE_MS;
    const isBehind = isOlder(version, this.#maker.manifest.latest);
    this.#restartsByItself = autoLaunchEnabled || wasAway || isBehind;
    const kind = this.#restartsByItself ? 'eager check + auto-restart' : 'standard check';
    log.info(`start() → ${kind}`, { autoLaunchEnabled, wasAway, isBehind });
    await this.checkUnasked();
  }

  #checkEachHour(): void {
    const { clock } = this.#options;
    const planNext = () => (this.#details.nextCheckAt = clock.now() + HOUR_MS);
    planNext();
    clock.every(HOUR_MS, () => {
      planNext();
      void this.checkUnasked();
    });
  }

  /**
   * Checks for updates, unless a game is running: a download would disturb a match. The check then
   * follows once no game is running any more.
   */
  async checkUnasked(): Promise<void> {
    if (this.#options.isPlaying()) this.#isFirstCheckOver = true;
    else await this.checkNow();
  }

  /** Checks for updates. With `force`, an older version counts as new, too. Never throws. */
  async checkNow({ force = false } = {}): Promise<UpdaterStatus> {
    const updater = this.#updater;
    if (!updater) return this.getState();
    this.#details.lastCheckAttemptAt = this.#options.clock.now();
    await this.#removal;
    this.#situation = { phase: 'checking' };
    updater.allowDowngrade = force;
    try {
      await this.#check(updater, { force });
    } catch (error) {
      log.warn('Manifest check failed:', error);
      this.#fail(error, 'check');
    }
    this.#isFirstCheckOver = true;
    this.#maker.updateLock({ isFirstCheckOver: true });
    this.#sendStatus();
    return this.getState();
  }

  async #check(updater: AppUpdater, { force }: { force: boolean }): Promise<void> {
    const isStableOffered = await this.#maker.ask();
    const { latest } = this.#maker.manifest;
    const countsAsNew = force || isStableOffered;
    if (latest === this.#downloadedVersion && !countsAsNew) {
      if (this.#attempts.isStuck(latest)) this.#reportStuckInstall(latest);
      else this.#situation = { phase: 'downloaded' };
    } else if (countsAsNew || isOlder(this.#options.version, latest)) {
      const channel = isStableOffered ? 'stable' : this.#state.channel;
      await this.#lookForFiles(updater, feedsFor(channel, latest));
    } else {
      this.#situation = { phase: 'up-to-date' };
    }
  }

  async #lookForFiles(updater: AppUpdater, feeds: string[]): Promise<void> {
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
    this.#fail(failure, 'check');
  }

  /** Called when the updater has found a release, which it then downloads by itself. */
  #releaseFound(release: Release): void {
    const { version } = release;
    this.#maker.releaseFound(version);
    if (platformInfo.isMacOS) {
      this.#details.macManualDownloadUrl = macDownloadUrl(release, this.#state.channel) ?? null;
    }
    this.#enter({ phase: 'available' });
    if (!this.#maker.lock.locked) broadcastToWindows('updater:auto-download-started', { version });
  }

  #downloadGoesOn(progress: { percent: number; bytesPerSecond: number }): void {
    this.#details.downloadProgress = Math.round(progress.percent);
    const { phase } = this.#situation;
    if (phase !== 'downloading' && phase !== 'downloaded') this.#enter({ phase: 'downloading' });
    broadcastToWindows('updater:download-progress', progress);
  }

  /** Tells the windows of the release, and may plan a restart to install it. */
  #releaseDownloaded(version: string): void {
    this.#downloadedVersion = version;
    const isForced = this.#isInstallForced;
    this.#isInstallForced = false;
    if (this.#attempts.isStuck(version) && !isForced) {
      this.#reportStuckInstall(version);
      return;
    }
    this.#enter({ phase: 'downloaded' });
    broadcastToWindows('updater:downloaded', { version });
    // A program that can't show a window ends by itself, and then installs the release.
    if (this.#options.hasFailedToShow()) return;
    // A version that has failed is tried again when the player quits, not by an automatic restart.
    const restartsByItself = this.#restartsByItself && !this.#attempts.hasFailed(version);
    if (this.#maker.lock.locked || isForced || restartsByItself) this.#restart.plan();
  }

  /** Restarts to install the release, as the player asked. Returns whether other work delays it. */
  installAndRestart(): boolean {
    return !this.isDisabled && this.#restart.request();
  }

  /** Installs the release and restarts. `unattended` means that the player hasn't asked for it. */
  #install({ unattended }: { unattended: boolean }): void {
    const version = this.#downloadedVersion ?? this.#maker.manifest.latest;
    this.#attempts.begin(version);
    this.#state.unattendedRestartVersion = unattended ? version : '';
    this.#save();
    // First answers the page that asked for the restart.
    this.#options.clock.after(0, () => {
      try {
        if (!this.#updater?.install()) throw new Error('No release is ready to be installed');
        this.#options.restart();
      } catch (error) {
        log.error('quitAndInstall failed:', error);
        this.#fail(error, 'install');
      }
    });
  }

  /** Installs the release as the program quits, unless that release has failed several times. */
  installOnQuit(): void {
    const version = this.#updater?.staged;
    if (!version || this.#attempts.isStuck(version)) return;
    // Where no window can be shown, the new version may fail as well. Such a failure isn't counted.
    if (this.#options.hasFailedToShow()) this.#attempts.clear();
    else this.#attempts.begin(version);
    this.#save();
    this.#updater?.install();
  }

  /** Called when the running version has worked for a while. Deletes the older ones. */
  async confirmVersion(): Promise<void> {
    this.#attempts.confirm(this.#options.version);
    this.#save();
    try {
      await this.#updater?.removeOldVersions();
    } catch (error) {
      log.warn('Failed to remove old versions:', errorMessage(error));
    }
  }

  #updaterFailed(error: unknown): void {
    log.warn('autoUpdater error:', errorMessage(error));
    const { phase } = this.#situation;
    // A check reports its own failure.
    if (phase === 'checking') return;
    const stages: Partial<Record<UpdaterPhase, UpdaterErrorStage>> = {
      downloading: 'download',
      downloaded: 'install',
    };
    this.#fail(error, stages[phase] ?? 'check');
  }

  /** Tells the windows of a failure, unless a new download may help. */
  #fail(error: unknown, errorStage: UpdaterErrorStage): void {
    this.#isInstallForced = false;
    const errorKind = classifyUpdaterError(error);
    const canRecover = errorStage !== 'check' && !['network', 'disk'].includes(errorKind);
    if (canRecover && this.#recover(error, errorStage)) return;
    this.#enter({ phase: 'error', errorMessage: errorMessage(error), errorKind, errorStage });
  }

  /** Downloads a version anew, but only once. Returns whether it does. */
  #recover(error: unknown, stage: UpdaterErrorStage): boolean {
    const { latest: version } = this.#maker.manifest;
    if (version === '' || version === this.#recoveredVersion) return false;
    this.#recoveredVersion = version;
    const reason = errorMessage(error);
    log.warn(`${stage} failed for ${version} (${reason}); purging updater cache and retrying`);
    this.#enter({ phase: 'checking' });
    void this.clearCacheAndRetry();
    return true;
  }

  /** A version that has failed several times is tried again only if the player wants it. */
  #reportStuckInstall(version: string): void {
    const message = `${this.#attempts.count} install attempts for ${version} did not stick`;
    log.warn(`Skipping auto-restart: ${message}`);
    this.#recoveredVersion = version;
    this.#enter({
      phase: 'error',
      errorMessage: message,
      errorKind: 'install-failed',
      errorStage: 'install',
    });
  }

  /** Downloads the release. `#releaseDownloaded` then decides whether it is installed at once. */
  async downloadAndInstall(): Promise<void> {
    if (!this.#updater) return;
    this.#details.downloadProgress = 0;
    this.#enter({ phase: 'downloading' });
    try {
      await this.#updater.downloadUpdate();
    } catch (error) {
      log.error('downloadUpdate failed:', errorMessage(error));
      this.#downloadedVersion = undefined;
      if (this.#situation.phase === 'downloading') this.#fail(error, 'download');
    }
  }

  /** Cancels a planned restart. Others follow only if the player must update or asks for it. */
  cancelAutoRestart(): UpdaterStatus {
    if (this.#restart.isPlanned) {
      log.info('Automatic restart deferred by the user');
      this.#restart.cancel();
      this.#restartsByItself = false;
      this.#sendStatus();
    }
    return this.getState();
  }

  async clearCacheAndRetry(): Promise<UpdaterStatus> {
    if (!this.#dropDownload('user requested')) return this.getState();
    this.#attempts.clear();
    this.#save();
    return this.checkNow();
  }

  /** Downloads the release again and installs it, although earlier attempts have failed. */
  async retryInstall(): Promise<UpdaterStatus> {
    if (!this.#dropDownload('user retried install')) return this.getState();
    this.#isInstallForced = true;
    return this.checkNow();
  }

  /** Removes a release that was downloaded and not installed. */
  async clearStagedUpdate(): Promise<void> {
    if (!this.#dropDownload('clear all cached data')) return;
    if (this.#situation.phase === 'downloaded') this.#situation = { phase: 'idle' };
    this.#sendStatus();
    await this.#removal;
  }

  /** Returns false, and removes nothing, while a release is still being downloaded. */
  #dropDownload(reason: string): boolean {
    if (!this.#updater || this.#situation.phase === 'downloading') return false;
    log.info(`Removing downloaded releases (${reason})`);
    this.#restart.cancel();
    this.#downloadedVersion = undefined;
    this.#removal = this.#updater.clear().catch((error: unknown) => {
      log.warn('Failed to remove downloaded releases:', errorMessage(error));
    });
    return true;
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

  openManualDownload(): void {
    const address = this.#details.macManualDownloadUrl ?? downloadPageFor(this.#state.channel);
    if (address) this.#options.openPage(address);
  }

  get isDisabled(): boolean {
    return this.#updater === undefined;
  }

  /** Whether this run got beyond the loading screen, and the maker's server has answered lately. */
  get works(): boolean {
    return this.#hasShownScreen && this.#maker.lock.reason !== 'stale';
  }

  /**
   * Whether the maker has answered in this run. A version that can't reach the maker can't be
   * updated, so it stays on trial.
   */
  get hasHeardFromMaker(): boolean {
    return this.#maker.hasAnswered;
  }

  reportScreen(): void {
    this.#hasShownScreen = true;
  }

  /** Returns true once, after a restart that nobody asked for: the window must not take the focus. */
  consumeUnattendedRelaunch(): boolean {
    const isUnattended = this.#isRelaunchedUnattended;
    this.#isRelaunchedUnattended = false;
    return isUnattended;
  }

  getState(): UpdaterStatus {
    const { channel, lastVerifiedAt, installedAt } = this.#state;
    const { latest, minimumSupportedVersion, notes, releasedAt } = this.#maker.manifest;
    return {
      currentVersion: this.#options.version,
      latestVersion: latest || null,
      minimumSupportedVersion: minimumSupportedVersion || null,
      latestNotes: notes ?? null,
      latestReleasedAt: releasedAt ?? null,
      lockState: this.#maker.lock,
      channel,
      lastVerifiedAt,
      installedAt,
      ...NO_ERROR,
      ...this.#situation,
      ...this.#details,
      autoRestartAt: this.#restart.endsAt,
      initialCheckCompleted: this.#isFirstCheckOver,
      disabled: this.isDisabled,
      readOnlyInstall: false,
    };
  }

  /** Sets `#situation` and tells the windows. Code that sets it directly tells them later. */
  #enter(situation: Situation): void {
    this.#situation = situation;
    this.#sendStatus();
  }

  #sendStatus(): void {
    broadcastToWindows('updater:status-changed', this.getState());
  }

  #save(): void {
    this.#options.stateFile.save(this.#state);
  }
}
