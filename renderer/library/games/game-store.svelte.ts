import { SvelteMap, SvelteSet } from 'svelte/reactivity';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import { errorMessage } from '../../../bridge/error-message.ts';
import { appendLogLines } from '../../../bridge/game-log.ts';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type { CrashFinding } from '../../../bridge/records/crash.ts';
import type {
  GameInstallResult,
  GameOutput,
  GameSession,
  GameSessionState,
  GameStateChanged,
  InstalledAnswer,
  LaunchErrorCode,
  LaunchResult,
} from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { showAlert, type AlertOptions } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { networkStatusStore } from '../../base/network/network-status-store.svelte.ts';
import { navigationStore } from '../../base/routing/navigation-store.svelte.ts';
import { trackEvent } from '../../base/track-event.ts';
import { m } from '../../messages/messages.ts';
import { crashDialogStore } from '../crashes/crash-dialog-store.svelte.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { whenInstalled } from '../downloads/when-installed.ts';
import { gameVersionOf, instancesStore } from '../instances/instances-store.svelte.ts';
import { CrashAnnouncer } from './crash-announcer.ts';
import { isActiveState } from './game-states.ts';
import { launchErrorMessage } from './launch-error-texts.ts';
import { tellOfRemovedMods } from './tell-of-removed-mods.ts';

const INSTALL_STATUS_TTL_MS = 30_000;

/** Failures of a launch that a repair can mend. */
const REPAIRED: ReadonlySet<LaunchErrorCode> = new Set([
  'DOWNLOAD_INCOMPLETE',
  'DOWNLOAD_UNRECOVERABLE',
  'INSTANCE_FOLDER_MISSING',
  'LAUNCH_FILES_BROKEN',
  'VERSION_NOT_RESOLVED',
]);

/** How many ended runs are kept, so that their logs can still be read. */
const MAX_ENDED_RECORDS = 5;

/** A run of an instance's game. Times: milliseconds since 1970. Every change makes a new record. */
export interface RunningInstanceRecord {
  readonly instanceId: string;
  readonly instanceName: string;
  readonly state: GameSessionState;
  readonly startTime: number;
  readonly logBuffer: readonly string[];
  /** -1 when the game could not be started. */
  readonly exitCode?: number;
  /** While preparing: what is being done. After a failure: the crash report's path or the error. */
  readonly crashHint?: string;
  readonly findings?: readonly CrashFinding[];
  readonly endedAt?: number;
}

export interface InstallationStatus extends InstalledAnswer {
  checkedAt: number;
}

/** A game that the player wants to play. */
interface Start {
  instanceId: string;
  name: string;
  request: () => Promise<LaunchResult>;
  /** A world or server. If set, starting another game during installation cancels this launch. */
  target?: QuickplayTarget;
  /** Called when the game must be installed first, so that the caller can show the progress. */
  onInstall?: (() => void) | undefined;
  /** Set by "Retry": installs the game again, even if an older version could be played. */
  isRetry?: boolean;
}

interface Installation {
  request: () => Promise<GameInstallResult>;
  failureTitle: () => string;
  /** Shown when the back end gives no reason. */
  unknownFailure: () => string;
  /** What "Retry" does instead of the usual repair of the instance. */
  retry?: (() => void) | undefined;
}

/**
 * Starts, follows and ends the games of all instances. Its commands return whether they worked;
 * a failure is shown to the user here.
 */
export class GameStore {
  readonly runningInstances = new SvelteMap<string, RunningInstanceRecord>();
  readonly installationStatusCache = new SvelteMap<string, InstallationStatus>();
  readonly installationChecksInFlight = new SvelteSet<string>();
  #activeConsoleInstance = $state<string | null>(null);

  /** Instances whose game is being checked or launched. Installing it doesn't count. */
  readonly #starting = new SvelteSet<string>();
  #lastStart: Start | undefined;
  readonly #crashes = new CrashAnnouncer((instanceId) => {
    const record = this.runningInstances.get(instanceId);
    return {
      // The record may lack the name, if it was made before the instances were loaded.
      name: instancesStore.getById(instanceId)?.name ?? record?.instanceName ?? instanceId,
      hasEnded: record?.endedAt !== undefined,
      exitCode: record?.exitCode,
    };
  });

  constructor() {
    downloadsStore.repairWith(this);
  }

  /** The id of the instance whose console is open in this window. */
  get activeConsoleInstance(): string | null {
    return this.#activeConsoleInstance;
  }

  /** Returns the function that stops listening. */
  initializeListeners(): () => void {
    const subscriptions = [
      api.game.onStateChange((change) => this.#followState(change)),
      api.game.onOutput((output) => this.#followOutput(output)),
      api.game.onCrashDetected((report) => this.#crashes.reportFound(report)),
      api.game.onModsRemoved(() => void tellOfRemovedMods()),
      api.game.onFailedStart(() => void this.#takeFailedStarts()),
      authStore.onChange(() => void this.#takeFailedStarts()),
      api.instances.onStateChange(({ instances }) => this.#forgetDeleted(instances)),
      api.installation.onComplete(({ instanceId }) => this.#lookForFiles(instanceId)),
      // Not `installation.onError`: that isn't sent if a queued installation is cancelled.
      downloadsStore.onFailure((instanceId) => this.#lookForFiles(instanceId)),
    ];
    void this.#catchUp();
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
      this.#crashes.stop();
    };
  }

  isRunning(instanceId: string): boolean {
    return isActiveState(this.runningInstances.get(instanceId)?.state);
  }

  /** True while the launcher checks, after "Play" was pressed, whether the game is installed. */
  isStarting(instanceId: string): boolean {
    return this.#starting.has(instanceId) && !this.isRunning(instanceId);
  }

  canStartLaunch(instanceId: string): boolean {
    return (
      !this.#starting.has(instanceId) &&
      !this.isRunning(instanceId) &&
      !downloadsStore.isInstanceInstalling(instanceId)
    );
  }

  /** Installs the game first if it is missing. */
  async launchGame(instanceId: string, name: string): Promise<boolean> {
    return this.canStartLaunch(instanceId) && this.launchOnceInstalled(instanceId, name);
  }

  /** Like `launchGame`, but if the game is being installed, waits for that and then launches it. */
  async launchOnceInstalled(instanceId: string, name: string): Promise<boolean> {
    return this.#launch({ instanceId, name, request: () => api.game.launch(instanceId) });
  }

  /** Starts the game in a world or on a server. Installs the game first if it is missing. */
  async launchQuickplay(
    instanceId: string,
    name: string,
    target: QuickplayTarget,
    { onInstall }: Pick<Start, 'onInstall'> = {},
  ): Promise<boolean> {
    const request = () => api.game.launchQuickplay(instanceId, target);
    return this.#launch({ instanceId, name, request, target, onInstall });
  }

  async stopGame(instanceId: string): Promise<void> {
    await api.game.stop(instanceId);
  }

  async installInstance(instanceId: string, name: string): Promise<boolean> {
    return this.#installGame(instanceId, name, () => api.game.install(instanceId));
  }

  async repairInstance(instanceId: string, name: string): Promise<boolean> {
    return this.#install(instanceId, name, {
      request: () => api.game.repair(instanceId),
      failureTitle: m.instance_repair_failed_title,
      unknownFailure: m.instance_repair_unknown_error,
    });
  }

  /** What "Install" does: repairs the player's own instances, which also restores their content. */
  async installOrRepair(instance: InstanceRecord): Promise<boolean> {
    const { id, name } = instance;
    return isDefaultInstance(instance)
      ? this.installInstance(id, name)
      : this.repairInstance(id, name);
  }

  /** Returns why no installation can begin in the instance now, in words for the player. */
  obstacleToInstall(instanceId: string): string | undefined {
    if (this.isRunning(instanceId)) return m.install_fail_running();
    return downloadsStore.isUnderWay(instanceId) ? m.install_fail_busy() : undefined;
  }

  canRepair(instanceId: string): boolean {
    return instancesStore.getById(instanceId) !== undefined;
  }

  /** Returns the cached status, however old it is. */
  getInstallation(instanceId: string): InstallationStatus | undefined {
    return this.installationStatusCache.get(instanceId);
  }

  async checkInstallation(
    instanceId: string,
    { force = false }: { force?: boolean } = {},
  ): Promise<InstalledAnswer> {
    const cached = this.getInstallation(instanceId);
    if (cached && !force && isFresh(cached.checkedAt, INSTALL_STATUS_TTL_MS)) return cached;

    this.installationChecksInFlight.add(instanceId);
    try {
      const answer = await api.game.isInstalled(instanceId);
      this.installationStatusCache.set(instanceId, { ...answer, checkedAt: Date.now() });
      return answer;
    } catch (error) {
      console.warn('[game-store] Installed check failed:', error);
      return { reason: 'Failed to check status' };
    } finally {
      this.installationChecksInFlight.delete(instanceId);
    }
  }

  invalidateInstallation(instanceId: string): void {
    this.installationStatusCache.delete(instanceId);
  }

  /** Fetches an instance's current or last run, and adds it if this window doesn't know it yet. */
  async recallRun(instanceId: string): Promise<GameSession | undefined> {
    try {
      const session = await api.game.getSession(instanceId);
      const { lines, ...run } = session;
      const hasEnded = !isActiveState(run.state);
      const hasNothingToShow = hasEnded && lines.length === 0 && !run.findings;
      // An event may have made a record meanwhile.
      if (!hasNothingToShow && !this.runningInstances.has(instanceId)) {
        this.runningInstances.set(instanceId, {
          ...newRecord(instanceId, run.state),
          ...run,
          logBuffer: lines,
          ...(hasEnded && { endedAt: Date.now() }),
        });
      }
      return session;
    } catch (error) {
      console.warn('[game-store] A run could not be taken over:', error);
      return undefined;
    }
  }

  /** Opens the console in this window or in its own, depending on the user's setting. */
  async openConsole(instanceId: string): Promise<void> {
    if (await api.settings.get('alwaysOpenConsoleAsPopout')) this.openConsoleWindow(instanceId);
    else this.#activeConsoleInstance = instanceId;
  }

  openConsoleWindow(instanceId: string): void {
    api.windowControls
      .openConsole(instanceId)
      .catch((error: unknown) => console.error('[game-store] The console did not open:', error));
  }

  closeConsole(): void {
    this.#activeConsoleInstance = null;
  }

  async #launch(start: Start): Promise<boolean> {
    const { instanceId, name, request, target } = start;
    if (this.#starting.has(instanceId) || this.isRunning(instanceId)) return false;
    this.#lastStart = start;
    try {
      if (!(await this.#ensureInstalled(start))) return false;
      if (target && this.#lastStart !== start) return false;
      if (!this.canStartLaunch(instanceId)) return false;
      this.#begin(instanceId, name, 'preparing');
      const answer = await this.#whileStarting(instanceId, request);
      if (!answer.success) {
        await this.#launchFailed(instanceId, name, answer);
        return false;
      }
    } catch (error) {
      const details = errorMessage(error);
      await this.#launchFailed(instanceId, name, { code: 'LAUNCH_FAILED', details });
      return false;
    }

    const instance = instancesStore.getById(instanceId);
    trackEvent('game_launch', {
      loader: instance?.gameType ?? 'unknown',
      mc_version: (instance && gameVersionOf(instance)) || 'unknown',
    });
    return true;
  }

  async #whileStarting<T>(instanceId: string, work: () => Promise<T>): Promise<T> {
    this.#starting.add(instanceId);
    try {
      return await work();
    } finally {
      this.#starting.delete(instanceId);
    }
  }

  /** Installs the game if it is missing. Returns whether it can start now. */
  async #ensureInstalled(start: Start): Promise<boolean> {
    const { instanceId, name, target, onInstall, isRetry } = start;
    const retry = () => void this.#launch({ ...start, isRetry: true });
    const next = { launch: true, target } as const;
    if (downloadsStore.isInstanceInstalling(instanceId)) {
      downloadsStore.setRetry(instanceId, retry);
      onInstall?.();
      const [isReady, answer] = await Promise.all([
        whenInstalled(instanceId),
        // Lets the back end start the game if this page is closed before the installation ends.
        api.game
          .install(instanceId, { ...next, isUnderWay: true })
          .catch((error: unknown) =>
            console.warn('[game-store] The game starts only from this page:', error),
          ),
      ]);
      return isReady && !answer?.isOvertaken;
    }
    if (!isRetry) {
      const { installed } = await this.#whileStarting(instanceId, () =>
        api.game.isInstalled(instanceId),
      );
      if (installed !== false) return true;
    }
    onInstall?.();
    return this.#installGame(instanceId, name, () => api.game.install(instanceId, next), retry);
  }

  /** `isLate`: the player pressed "Play" some time ago, so the message names the instance. */
  async #launchFailed(
    instanceId: string,
    name: string,
    { error, code, details }: { error?: string; code?: LaunchErrorCode; details?: string },
    { isLate = false } = {},
  ): Promise<void> {
    console.error('[game-store] Launch failed:', error ?? details);
    const folder = instancesStore.getById(instanceId)?.directory;
    const message = launchErrorMessage(code, folder) ?? (error || m.launch_error_generic());
    let action: AlertOptions['action'];
    if (code && REPAIRED.has(code)) {
      const repair = () => void this.repairInstance(instanceId, name);
      action = { label: m.instance_repair_confirm_action(), onClick: repair };
    } else if (code === 'ACCOUNT_NOT_FOUND') {
      const signIn = () => authStore.startAddingAccount();
      action = { label: m.login_sign_in_again(), onClick: signIn };
    }
    showAlert({
      type: 'error',
      title: m.launch_failed_title(),
      message: isLate ? `${name}: ${message}` : message,
      details,
      action,
    });
    // The back end also reported the failure as a crash of the game.
    this.#crashes.withdraw(instanceId);
    downloadsStore.removeInstanceDownload(instanceId);
    this.runningInstances.delete(instanceId);
    if (code === 'INSTANCE_ALREADY_RUNNING') await this.recallRun(instanceId);
  }

  #installGame(
    instanceId: string,
    name: string,
    request: Installation['request'],
    retry?: Installation['retry'],
  ): Promise<boolean> {
    return this.#install(instanceId, name, {
      request,
      retry,
      failureTitle: m.installation_failed_title,
      unknownFailure: () => 'Failed to install game files',
    });
  }

  async #install(
    instanceId: string,
    name: string,
    { request, failureTitle, unknownFailure, retry }: Installation,
  ): Promise<boolean> {
    const obstacle = this.obstacleToInstall(instanceId);
    if (obstacle) {
      showAlert({ type: 'error', title: failureTitle(), message: obstacle });
      return false;
    }
    // Downloads show the instance's name, while `name` may be that of a world or server.
    const instance = instancesStore.getById(instanceId) ?? { name, icon: undefined };
    downloadsStore.setInstanceDownloadName(instanceId, instance.name, instance.icon, { retry });
    this.invalidateInstallation(instanceId);

    const failed = (error: string | undefined) =>
      showAlert({
        type: 'error',
        wide: true,
        title: failureTitle(),
        // Without a network, the error only names the first missing file, which says little.
        ...(networkStatusStore.isOffline
          ? { message: m.install_fail_offline(), details: error }
          : { message: error || unknownFailure() }),
      });
    try {
      const result = await request();
      if (result.success) {
        // If nothing had to be installed, no event has marked the download as finished.
        if (downloadsStore.isUnderWay(instanceId)) {
          downloadsStore.removeInstanceDownload(instanceId);
        }
        warnOfPartialRepair(result);
        await this.checkInstallation(instanceId, { force: true });
        return !result.isOvertaken;
      }
      if (!result.surfaced) failed(result.error);
    } catch (error) {
      console.error('[game-store] Installation failed:', error);
      failed(error instanceof Error ? error.message : undefined);
    }
    downloadsStore.removeInstanceDownload(instanceId);
    void this.checkInstallation(instanceId, { force: true });
    return false;
  }

  /** Instances share game files, so this also checks the others that weren't installed. */
  #lookForFiles(instanceId: string): void {
    this.invalidateInstallation(instanceId);
    const lacking = [...this.installationStatusCache].filter(([, { installed }]) => !installed);
    for (const id of [instanceId, ...lacking.map(([each]) => each)]) {
      void this.checkInstallation(id, { force: true });
    }
  }

  #followState({ instanceId, state, exitCode, crashHint, findings }: GameStateChanged): void {
    const record = this.runningInstances.get(instanceId);
    if (isActiveState(state)) {
      // A run that began elsewhere, such as one from a desktop shortcut, gets a new record here.
      const run = this.isRunning(instanceId) ? record! : this.#begin(instanceId, undefined, state);
      this.runningInstances.set(instanceId, { ...run, state, exitCode, crashHint });
      return;
    }
    if (state === 'idle') return;

    const endedAt = Date.now();
    if (record) {
      const ended = { ...record, state, exitCode, crashHint, findings, endedAt };
      this.runningInstances.set(instanceId, ended);
      this.#forgetOldRuns();
    }
    const playTime = record && {
      play_time_sec: Math.max(0, Math.round((endedAt - record.startTime) / 1000)),
    };
    if (state === 'stopped') {
      trackEvent('game_stopped', { ...playTime });
      return;
    }
    trackEvent('game_crashed', {
      ...(exitCode !== undefined && { exit_code: exitCode }),
      ...playTime,
      ...(findings?.length && { crash_reasons: findings.map(({ id }) => id).join(',') }),
    });
    this.#crashes.gameCrashed(instanceId, exitCode);
  }

  #followOutput({ instanceId, lines }: GameOutput): void {
    const record = this.runningInstances.get(instanceId);
    if (!record || lines.length === 0) return;
    const logBuffer = [...record.logBuffer];
    appendLogLines(logBuffer, lines);
    this.runningInstances.set(instanceId, { ...record, logBuffer });
  }

  #begin(
    instanceId: string,
    name: string | undefined,
    state: GameSessionState,
  ): RunningInstanceRecord {
    this.#crashes.gameStarts(instanceId);
    const record = newRecord(instanceId, state, name);
    this.runningInstances.set(instanceId, record);
    return record;
  }

  /** Fetches what happened while this window was closed. */
  async #catchUp(): Promise<void> {
    try {
      for (const instanceId of await api.game.getRunning()) await this.recallRun(instanceId);
      for (const instanceId of await api.game.takeUnseenCrashes()) {
        const run = await this.recallRun(instanceId);
        if (run?.state === 'crashed') this.#crashes.gameCrashed(instanceId, run.exitCode);
      }
      await tellOfRemovedMods();
      await this.#takeFailedStarts();
    } catch (error) {
      console.warn('[game-store] The games of before are unknown:', error);
    }
  }

  /** Starts the games that the back end couldn't start alone, or shows why they failed. */
  async #takeFailedStarts(): Promise<void> {
    // No game starts without an account. After the sign-in, this method is called again.
    if (!authStore.activeAccount) return;
    try {
      for (const { instanceId, instanceName, failure } of await api.game.takeFailedStarts()) {
        this.#crashes.withdraw(instanceId);
        if (failure) await this.#launchFailed(instanceId, instanceName, failure, { isLate: true });
        else void this.launchGame(instanceId, instanceName);
      }
    } catch (error) {
      console.warn('[game-store] A game asked for by a shortcut is unknown:', error);
    }
  }

  /** Forgets deleted instances, since a new instance may get the same id. */
  #forgetDeleted(instances: readonly InstanceRecord[]): void {
    const ids = new Set(instances.map(({ id }) => id));
    for (const known of [this.runningInstances, this.installationStatusCache]) {
      for (const id of [...known.keys()].filter((each) => !ids.has(each))) known.delete(id);
    }
  }

  #forgetOldRuns(): void {
    const { params } = navigationStore;
    const onScreen = [
      this.#activeConsoleInstance,
      crashDialogStore.isOpen && crashDialogStore.data?.instanceId,
      params?.type === 'instance' && params.slug,
    ];
    const ended = [...this.runningInstances.values()]
      .filter(({ endedAt, instanceId }) => endedAt && !onScreen.includes(instanceId))
      .sort((a, b) => b.endedAt! - a.endedAt!);
    for (const { instanceId } of ended.slice(MAX_ENDED_RECORDS)) {
      this.runningInstances.delete(instanceId);
    }
  }
}

function newRecord(
  instanceId: string,
  state: GameSessionState,
  name = instancesStore.getById(instanceId)?.name ?? instanceId,
): RunningInstanceRecord {
  return { instanceId, instanceName: name, state, startTime: Date.now(), logBuffer: [] };
}

function warnOfPartialRepair({ runtimeRepairFailed, error }: GameInstallResult): void {
  const message = runtimeRepairFailed ? m.instance_repair_runtime_failed() : error;
  if (!message) return;
  showAlert({ type: 'warning', title: m.instance_repair_partial_title(), message });
}

export const gameStore = new GameStore();
