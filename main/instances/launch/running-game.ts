import type { ChildProcess } from 'node:child_process';
import type { GameSessionState } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { LaunchAccount } from './launch-account.ts';
import type { ProcessMonitor } from './process-monitor.ts';

/** What is asked of a process that may have been started by an earlier launcher. */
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
  /** Set when the player has stopped it. Resolves when all of it has ended. */
  stopping?: Promise<void>;
  /** Set as soon as the end is being dealt with. */
  exitCode?: number;
  /** Its time was added to the instance's play time. */
  isCounted?: true;
}
