import type { ChildProcess } from 'node:child_process';
import type { GameSessionState } from '../../../bridge/records/game.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { LaunchAccount } from './launch-account.ts';
import type { ProcessMonitor } from './process-monitor.ts';

/** One game from the start of its process until its end was dealt with. */
export interface RunningGame {
  /** As it was at the launch. */
  instance: InstanceRecord;
  account: LaunchAccount;
  process: ChildProcess;
  monitor: ProcessMonitor;
  state: GameSessionState;
  /** Milliseconds since the epoch. */
  startTime: number;
  nativesDir: string;
  userStopped: boolean;
  /** Set as soon as the end is being dealt with. */
  exitCode?: number;
  /** Its time was added to the instance's play time. */
  isCounted?: true;
}
