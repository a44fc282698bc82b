import type {
  GameSession,
  GameSessionState,
  GameStateChanged,
  InstalledAnswer,
} from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import { unlessAborted } from '../../base/abort.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { signedExitCode } from '../../base/exit-code.ts';
import { createLogger } from '../../base/log.ts';
import { replaceableService } from '../../base/service.ts';
import { getRunningImports } from '../../content/imports/running-imports.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { takeBrokenOffCopy } from '../../core/broken-off-copy.ts';
import { waitForDataDirReady } from '../../core/data-dir/startup.ts';
import { RUNNING_GAMES_FILE } from '../../core/paths.ts';
import { isQuitting } from '../../core/quitting.ts';
import { provideGames } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import { getUpdateManager } from '../../core/updater/updater-service.ts';
import { isAnyWindowFocused, isAnyWindowVisible } from '../../core/windows/any-window.ts';
import {
  getMainPage,
  isMainWindowAwake,
  quitOnceWritten,
  showMainWindow,
} from '../../core/windows/main-window.ts';
import { UNSEEN_PAGE_LINGERS_MS } from '../../core/windows/unseen-page.ts';
import {
  getJavaRuntimeManager,
  type JavaRuntimeManager,
} from '../../gamefiles/java/runtime-manager.ts';
import { folderMissing, isFolderMissing } from '../../gamefiles/missing-folder.ts';
import { letNextComeToFront } from '../../platform/opener.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { getDiscordPresence } from '../discord/discord-presence.ts';
import { isInstallComplete } from '../records/install-complete.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { analyzeCrash, showCrashReports } from './crash-analysis.ts';
import { endProcess, isAlive } from './end-process.ts';
import { FilesReadyCheck } from './files-ready.ts';
import { GameNotes } from './game-notes.ts';
import {
  noteLastPlayed,
  recordPlaytime,
  removeNatives,
  tidyUpAfterGame,
  unwatchGameFiles,
  watchGameFiles,
} from './game-traces.ts';
import { prepareAccount, type LaunchAccount } from './launch-account.ts';
import { describeLaunchError, GameRunnerError } from './launch-error.ts';
import { effectiveLaunchOptions } from './launch-options.ts';
import { LaunchWishes } from './launch-wishes.ts';
import { LauncherWindows } from './launcher-windows.ts';
import { isLeftRunning, takeOverGame, untilSaved, whenLeftGameEnds } from './left-game.ts';
import { removeMaliciousMods } from './malicious-mods.ts';
import { NewVersionCheck } from './new-version-check.ts';
import { PostExitCommands } from './post-exit.ts';
import {
  prepareLaunch,
  runPreLaunchCommand,
  type LaunchTools,
  type PreparedLaunch,
} from './prepare-launch.ts';
import { ProcessMonitor } from './process-monitor.ts';
import type { RunningGame } from './running-game.ts';
import { RuntimeChecks } from './runtime-checks.ts';
import { GameSessionLog } from './session-log.ts';
import { startFailure, startGame } from './start-game.ts';
import { areWorldsBeingWritten } from './world-writes.ts';

const log = createLogger('Game/Runner');

/** Without this line, the console would wait for output for ever. */
const OUTPUT_IS_LOST =
  'The launcher was started anew while the game ran. What the game prints is in logs/latest.log in its folder.';

interface Launch {
  /** Aborting it ends the launch. */
  stopping: AbortController;
  /** Absent until the account is checked: windows don't show the launch before that. */
  state?: GameSessionState;
}

/** Starts the games of the instances and follows each until it ends. */
export class GameRunner {
  readonly wishes = new LaunchWishes(() => this.getActiveInstances());
  readonly #clock: Clock;
  readonly #java: JavaRuntimeManager;
  readonly #checks: RuntimeChecks;
  readonly #files: FilesReadyCheck;
  readonly #newVersions: NewVersionCheck;
  readonly #windows = new LauncherWindows();
  readonly #sessions = new GameSessionLog();
  readonly #notes = new GameNotes(RUNNING_GAMES_FILE);
  readonly #postExit: PostExitCommands;
  /** By instance, in the order of their start. */
  readonly #games = new Map<string, RunningGame>();
  /** Launches whose game has no process yet, by instance. */
  readonly #launches = new Map<string, Launch>();
  /** Instances whose last run crashed while no window could show it, and when. */
  readonly #unseenCrashes = new Map<string, number>();

  constructor({ java, clock = systemClock }: { java: JavaRuntimeManager; clock?: Clock }) {
    this.#clock = clock;
    this.#java = java;
    this.#checks = new RuntimeChecks(java, clock);
    this.#files = new FilesReadyCheck(clock);
    this.#newVersions = new NewVersionCheck(clock);
    this.#postExit = new PostExitCommands(clock);
  }

  /** Follows the games that an earlier launcher left running, and tidies up after the others. */
  async takeOver(): Promise<void> {
    for (const note of this.#notes.load()) {
      if (!(await isLeftRunning(note))) {
        const { id } = note.instance;
        void this.#postExit.makeUp(id, {
          saved: untilSaved(note, this.#clock),
          isPlayed: () => this.isRunning(id),
          begin: () => this.#notes.remove(note.pid),
        });
        void removeNatives(note);
        continue;
      }
      const { instance, account } = note;
      log.info(`${instance.name} still runs since before the start`);
      const game = takeOverGame(note);
      this.#games.set(instance.id, game);
      this.#sessions.start(instance.id);
      this.#sessions.append(instance.id, OUTPUT_IS_LOST);
      // The watchers wait: if the data folder's drive is missing, they would make a new folder.
      void waitForDataDirReady().then(
        () => this.isRunning(instance.id) && watchGameFiles(instance),
      );
      this.#setState(instance.id, 'running');
      getDiscordPresence().setGamePresence(instance, account);
      whenLeftGameEnds(game, this.#clock, () => this.#gameEnded(game, 0));
    }
  }

  /** Resolves when the game's process has started, or the player has stopped the launch. */
  async launch(instanceId: string, quickplay?: QuickplayTarget): Promise<void> {
    const target = quickplay ? ` into ${quickplay.type} ${quickplay.identifier}` : '';
    log.info(`Launch requested: ${instanceId}${target}`);
    this.wishes.launch(instanceId);
    const instance = this.#validateInstance(instanceId);
    const stopping = new AbortController();
    // The launcher is ending and has stopped all other launches: this one came too late.
    if (isQuitting()) stopping.abort();
    this.#launches.set(instanceId, { stopping });
    try {
      const account = await unlessAborted(prepareAccount(), stopping.signal);
      await this.#start(instance, account, quickplay, stopping.signal);
    } catch (error) {
      const isStopped = stopping.signal.aborted;
      // A hidden launcher could not tell the player how the launch ended.
      if (this.#games.size === 0) {
        this.#windows.bringBack();
        // The player may have closed the window to the tray, and still waits for the game.
        if (!isStopped && !isAnyWindowVisible()) showMainWindow();
      }
      if (!isStopped) throw error;
      this.#launchStopped(instance);
    } finally {
      this.#launches.delete(instanceId);
    }
  }

  isRunning(instanceId: string): boolean {
    return this.#games.has(instanceId);
  }

  /** The game runs, or a launch is under way: nobody else may change the instance's files. */
  isLaunchingOrRunning(instanceId: string): boolean {
    return this.#launches.has(instanceId) || this.isRunning(instanceId);
  }

  isAnyLaunchingOrRunning(): boolean {
    return this.#games.size + this.#launches.size > 0;
  }

  isAnyLaunching(): boolean {
    return this.#launches.size > 0;
  }

  /** A game has crashed while no window could show it. */
  hasUnseenCrash(): boolean {
    return this.#unseenCrashes.size > 0;
  }

  getRunningInstances(): string[] {
    return [...this.#games.keys()];
  }

  /** Returns the instances that windows show as active: their game runs or is being launched. */
  getActiveInstances(): string[] {
    const launches = [...this.#launches].filter(([, { state }]) => state !== undefined);
    return [...new Set([...this.#games.keys(), ...launches.map(([id]) => id)])];
  }

  getRunningCount(): number {
    return this.#games.size;
  }

  getState(instanceId: string): GameSessionState {
    const run = this.#games.get(instanceId) ?? this.#launches.get(instanceId);
    return run?.state ?? this.#sessions.getState(instanceId) ?? 'idle';
  }

  getSession(instanceId: string): GameSession {
    const game = this.#games.get(instanceId);
    return {
      lines: [],
      ...this.#sessions.getSession(instanceId),
      state: this.getState(instanceId),
      ...(game && { startTime: game.startTime }),
    };
  }

  getLogBuffer(instanceId: string): string[] {
    return this.#sessions.getLines(instanceId);
  }

  /** Returns each crashed instance only once. Its crash report follows as an event. */
  takeUnseenCrashes(): string[] {
    const ids = [...this.#unseenCrashes.keys()];
    this.#unseenCrashes.clear();
    for (const id of ids) {
      const instance = getInstanceManager().getInstance(id);
      const { crashHint } = this.getSession(id);
      if (instance && crashHint) void showCrashReports(instance, crashHint);
    }
    return ids;
  }

  /** Leaves out older crashes, of which the player has already got a desktop notice. */
  getFreshCrashes(): string[] {
    const since = this.#clock.now() - UNSEEN_PAGE_LINGERS_MS;
    return [...this.#unseenCrashes].filter(([, time]) => time > since).map(([id]) => id);
  }

  /** Forgets the last run of an instance. */
  clearSessionLog(instanceId: string): void {
    this.#sessions.clear(instanceId);
    this.#unseenCrashes.delete(instanceId);
  }

  /** Called when a version's files were installed anew. Without an id, this means all versions. */
  invalidateVerificationCache(versionId?: string): void {
    this.#files.invalidate(versionId);
  }

  /** Called when an installation failed or was cancelled: the old version is played for a while. */
  putOffNewVersion(instanceId: string): void {
    this.#newVersions.putOff(instanceId);
  }

  /** Whether "Play" would first install a newer version, for a built-in instance. */
  isNewVersionDue(instance: InstanceRecord): Promise<boolean> {
    return this.#newVersions.isDue(instance);
  }

  async isInstalled(instanceId: string): Promise<InstalledAnswer> {
    const instance = getInstanceManager().getInstance(instanceId);
    if (!instance) return { installed: false, reason: 'Instance not found' };
    const answer = await this.#lookForFiles(instance);
    // If the folder is lost, `installed: false` would let "Play" install the game into a new one.
    // When all is installed, the folder isn't checked: that could mean a wait for a sleeping drive.
    const isLost = answer.installed === false && isFolderMissing(instance);
    return isLost ? { reason: 'The folder of this instance is gone' } : answer;
  }

  async #lookForFiles(instance: InstanceRecord): Promise<InstalledAnswer> {
    const incomplete = { installed: false, reason: 'install_incomplete' };
    if (!isInstallComplete(instance)) return incomplete;
    try {
      if (await this.#newVersions.isDue(instance)) return incomplete;
      const version = await getInstanceManager().resolvePlayedVersion(instance.id);
      if (!version) return { installed: false, reason: 'Version not resolved' };
      const files = await this.#files.check(version);
      if (files.ready) return { installed: true };
      return { installed: false, reason: files.error, lacksFiles: files.recoverable };
    } catch (error) {
      log.warn(`Failed to look for the files of ${instance.id}:`, errorMessage(error));
      return { reason: 'Failed to check installation status' };
    }
  }

  /** A launch that is still being prepared ends before its next step. */
  stop(instanceId: string): void {
    this.#launches.get(instanceId)?.stopping.abort();
    const game = this.#games.get(instanceId);
    // A second call would only cut short the time in which the game may save its world.
    if (!game || game.stopping) return;
    const { instance, process } = game;
    log.info(`Stopping ${instance.name}`);
    unwatchGameFiles(instance);
    if (isAlive(process)) {
      game.stopping = endProcess(process, {
        name: instance.name,
        clock: this.#clock,
        isSaving: (since) => areWorldsBeingWritten(instance.directory, since, this.#clock),
      });
    } else {
      game.stopping = Promise.resolve();
      log.info(`${instance.name} had already exited; clearing stale state`);
      this.#gameEnded(game, signedExitCode(process.exitCode) ?? 0);
    }
  }

  stopAll(): void {
    this.stopLaunches();
    for (const id of this.#games.keys()) this.stop(id);
  }

  stopLaunches(): void {
    for (const { stopping } of this.#launches.values()) stopping.abort();
  }

  /**
   * Called when the player closes the main window, which would end the program. Returns true while
   * games run or start: the window is then only hidden, and the program ends after the last game.
   */
  closeAfterLastGame(window: PlatformWindow): boolean {
    if (!this.isAnyLaunchingOrRunning()) return false;
    log.info('The launcher closes when the last game has ended');
    this.#windows.closeAfterLastGame(window);
    return true;
  }

  /** Records the games' play time up to now, since the games may outlive the launcher. */
  recordPlaytimeAtQuit(): void {
    for (const game of this.#games.values()) recordPlaytime(game, this.#clock.now());
    this.#notes.countUntil(this.#clock.now());
  }

  #validateInstance(instanceId: string): InstanceRecord {
    if (this.isLaunchingOrRunning(instanceId)) {
      const message = `Instance ${instanceId} is already running`;
      throw new GameRunnerError('INSTANCE_ALREADY_RUNNING', message);
    }
    if (getRunningImports().isCopyingInto(instanceId)) {
      const message = 'The files of this instance are still being copied. Try again in a moment.';
      throw new GameRunnerError('INSTALL_IN_PROGRESS', message);
    }
    const instance = getInstanceManager().getInstance(instanceId);
    if (!instance) {
      throw new GameRunnerError('INSTANCE_NOT_FOUND', `Instance ${instanceId} not found`);
    }
    if (takeBrokenOffCopy(instance.directory)) {
      throw new GameRunnerError(
        'COPY_BROKEN_OFF',
        'Not all files of this instance were copied: worlds or mods may be missing. Import it ' +
          'again, or press Play once more to go on without them.',
      );
    }
    if (isFolderMissing(instance)) {
      const { code, message } = folderMissing(instance);
      throw new GameRunnerError(code, message);
    }
    return instance;
  }

  async #start(
    instance: InstanceRecord,
    account: LaunchAccount,
    quickplay: QuickplayTarget | undefined,
    signal: AbortSignal,
  ): Promise<void> {
    const { id } = instance;
    this.#sessions.start(id);
    try {
      this.#setState(id, 'scanning');
      // If mods were removed, the launcher stays in sight to say so.
      const hasLostMods = await unlessAborted(removeMaliciousMods(instance), signal);
      this.#setState(id, 'preparing');
      const tools: LaunchTools = {
        java: this.#java,
        checks: this.#checks,
        files: this.#files,
        clock: this.#clock,
        signal,
        report: (status) => {
          // A step that took too long goes on while the game runs.
          if (signal.aborted || this.getState(id) !== 'preparing') return;
          this.#tell({ instanceId: id, state: 'preparing', crashHint: status });
        },
      };
      const prepared = await prepareLaunch({ instance, account, quickplay }, tools);
      await this.#postExit.waitBefore(instance, tools);
      this.#setState(id, 'launching');
      getDiscordPresence().setLaunchingPresence(instance);
      const hasLostMore = await runPreLaunchCommand(instance, tools);
      // The game's window may only come to the front if the player is still in the launcher.
      if (isAnyWindowFocused()) await letNextComeToFront();
      signal.throwIfAborted();
      log.info('Spawning game process...');
      await this.#spawn(instance, account, {
        ...prepared,
        staysInSight: hasLostMods || hasLostMore,
      });
    } catch (error) {
      if (!signal.aborted) this.#launchFailed(instance, error);
      throw error;
    }
  }

  #launchStopped({ id, name }: InstanceRecord): void {
    log.info(`The launch of ${name} was stopped`);
    this.#sessions.finish(id, { state: 'stopped' });
    this.#setState(id, 'stopped');
    getDiscordPresence().clearGamePresence(id);
  }

  #launchFailed({ id }: InstanceRecord, error: unknown): void {
    // The error itself isn't logged: it may hold the whole command, with the player's access token.
    log.error('Launch failed:', errorMessage(error), errorCode(error) ?? '');
    const { message } = describeLaunchError(error);
    const end = { state: 'crashed', exitCode: -1, crashHint: message } as const;
    this.#sessions.finish(id, end);
    this.#tell({ instanceId: id, ...end });
    getDiscordPresence().clearGamePresence(id);
  }

  async #spawn(
    instance: InstanceRecord,
    account: LaunchAccount,
    prepared: PreparedLaunch & { staysInSight: boolean },
  ): Promise<void> {
    const { id } = instance;
    const process = startGame(prepared.command, {
      instanceName: instance.name,
      accessToken: account.accessToken,
      wrapperCommand: effectiveLaunchOptions(instance, appSettings).wrapperCommand,
      hasGpuWrapper: prepared.hasGpuWrapper,
    });
    if (process.pid === undefined) throw await startFailure(process, prepared.command);
    const monitor = new ProcessMonitor({
      instanceId: id,
      process,
      accessToken: account.accessToken,
      onLine: (line) => this.#sessions.append(id, line),
      onExit: (exitCode) => this.#gameEnded(game, exitCode),
      clock: this.#clock,
    });
    const game: RunningGame = {
      instance,
      account,
      process,
      monitor,
      state: 'launching',
      startTime: this.#clock.now(),
      nativesDir: prepared.nativesDir,
    };
    this.#games.set(id, game);
    this.#unseenCrashes.delete(id);
    watchGameFiles(instance);
    process.once('spawn', () => {
      this.#setState(id, 'running');
      getDiscordPresence().setGamePresence(instance, account);
      if (!prepared.staysInSight) this.#windows.gameStarted(instance);
      noteLastPlayed(instance);
    });
    // The note must be written before `launch` ends. After that, the launcher may restart at any
    // time, and its next run knows of the game only by this note.
    await this.#notes.add(game);
  }

  #gameEnded(game: RunningGame, exitCode: number): void {
    this.#finish(game, exitCode).catch((error: unknown) =>
      log.error('Error handling process exit:', error),
    );
  }

  async #finish(game: RunningGame, exitCode: number): Promise<void> {
    if (game.exitCode !== undefined) return;
    const { instance, process, monitor } = game;
    const { id } = instance;
    const crashHint = monitor.getCrashHint();
    game.exitCode = exitCode;
    recordPlaytime(game, this.#clock.now());
    // What has ended may be only a wrapper command. The game itself may still be saving its world.
    if (game.stopping) await game.stopping;
    else await showCrashReports(instance, crashHint);
    const hasCrashed = exitCode !== 0 && !game.stopping;
    const state = hasCrashed ? 'crashed' : 'stopped';
    const findings = hasCrashed && (await analyzeCrash(game, this.#sessions.getLines(id)));
    const end = {
      state,
      exitCode,
      ...(crashHint && { crashHint }),
      ...(findings && { findings }),
    } as const;
    this.#sessions.finish(id, end);
    const toldPage = isMainWindowAwake() ? getMainPage() : undefined;
    this.#tell({ instanceId: id, ...end });
    this.#games.delete(id);
    getDiscordPresence().clearGamePresence(id);
    // If this came after the next `await`, it could end the watch of the instance's next run.
    unwatchGameFiles(instance);
    // After a crash, the launcher shows itself to tell the player, even if it was to end now.
    const comesBack = hasCrashed || !this.#windows.quitsWithLastGame;
    if (this.#games.size === 0 && comesBack) this.#windows.bringBack();
    // The main window's next page shows the crash if no page was told of it, or if `bringBack` has
    // closed the page that was told.
    if (hasCrashed && toldPage !== getMainPage()) this.#unseenCrashes.set(id, this.#clock.now());

    await this.#postExit.run(instance, () => this.#notes.remove(process.pid));
    await tidyUpAfterGame(game);
    log.info(`${instance.name} exited with code ${exitCode}`);
    if (this.#games.size > 0) return;
    void lookForUpdate();
    await this.#java.installUpdates();
    if (this.isAnyLaunchingOrRunning()) return;
    if (this.#windows.quitsWithLastGame) quitOnceWritten();
  }

  #setState(instanceId: string, state: GameSessionState): void {
    const run = this.#games.get(instanceId) ?? this.#launches.get(instanceId);
    if (run) run.state = state;
    this.#tell({ instanceId, state });
  }

  #tell(change: GameStateChanged): void {
    broadcastToWindows('game:state-changed', change);
  }
}

/** Called when the last game has ended: the hourly checks for updates pause while games run. */
async function lookForUpdate(): Promise<void> {
  try {
    await getUpdateManager().checkUnasked();
  } catch (error) {
    log.warn('Failed to look for an update:', error);
  }
}

/** Only tests register another one. */
export const [getGameRunner, registerGameRunner] = replaceableService(
  () => new GameRunner({ java: getJavaRuntimeManager() }),
);
provideGames(getGameRunner);
