import type { ChildProcess } from 'node:child_process';
import type { GameSessionState } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { LaunchAccount } from './launch-account.ts';
import type { ProcessMonitor } from './process-monitor.ts';

/** What the launcher uses of a game's process, which an earlier launcher may have started. */
export interface GameProcess extends Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode'> {
  kill(signal: NodeJS.Signals): unknown;
}

/** One game from the start of its process until its end was dealt with. */
export interface RunningGame {
  /** As it was at the launch. */
  instance: InstanceRecord;
  account: LaunchAccount;
  process: GameProcess;
  monitor: Pick<ProcessMonitor, 'getCrashHint'>;
  state: GameSessionState;
  /** Milliseconds since the epoch. */
  startTime: number;
  nativesDir: string;
  /** Set when the player has stopped the game. Resolves when all its processes have ended. */
  stopping?: Promise<void>;
  /** Set as soon as the end is being dealt with. */
  exitCode?: number;
  /** Set when the game's time was added to the instance's play time. */
  isCounted?: true;
}
