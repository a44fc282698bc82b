import { SvelteMap } from 'svelte/reactivity';
import type { CrashFinding } from '../../../bridge/records/crash.ts';
import type { GameSessionState, InstalledAnswer } from '../../../bridge/records/game.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';

/** One run of an instance's game. Times are milliseconds since 1970. */
export interface RunningInstanceRecord {
  readonly instanceId: string;
  readonly instanceName: string;
  readonly state: GameSessionState;
  readonly startTime: number;
  readonly logBuffer: readonly string[];
  readonly exitCode?: number;
  readonly crashHint?: string;
  readonly findings?: readonly CrashFinding[];
  readonly endedAt?: number;
}

export interface InstallationStatus extends InstalledAnswer {
  checkedAt: number;
}

/** Starts, follows and ends the games of all instances. */
class GameStore {
  readonly runningInstances = new SvelteMap<string, RunningInstanceRecord>();
  readonly installationStatusCache = new SvelteMap<string, InstallationStatus>();
  #activeConsoleInstance = $state<string | null>(null);

  /** The id of the instance whose console is open in this window. */
  get activeConsoleInstance(): string | null {
    return this.#activeConsoleInstance;
  }

  /** Answers the function that ends it. */
  initializeListeners(): () => void {
    return () => {};
  }

  async checkInstallation(
    _instanceId: string,
    _options: { force?: boolean } = {},
  ): Promise<InstalledAnswer> {
    return { installed: false };
  }

  invalidateInstallation(instanceId: string): void {
    this.installationStatusCache.delete(instanceId);
  }

  /** Like the next three, answers whether it worked; failures are shown to the user. */
  async launchGame(_instanceId: string, _name: string): Promise<boolean> {
    return false;
  }

  async launchQuickplay(
    _instanceId: string,
    _name: string,
    _target: QuickplayTarget,
  ): Promise<boolean> {
    return false;
  }

  async installInstance(_instanceId: string, _name: string): Promise<boolean> {
    return false;
  }

  async repairInstance(_instanceId: string, _name: string): Promise<boolean> {
    return false;
  }

  async stopGame(_instanceId: string): Promise<void> {}
}

export const gameStore = new GameStore();
