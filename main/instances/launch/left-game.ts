import type { Clock } from '../../base/clock.ts';
import { isThere } from '../../base/processes.ts';
import { loadInstances } from '../records/instance-manager.ts';
import { untilGone } from './end-process.ts';
import type { GameNote } from './game-notes.ts';
import { processStart } from './process-start.ts';
import type { RunningGame } from './running-game.ts';

const LOOK_AGAIN_MS = 1000;

/** Whether the game of a note still runs, and no other process has got its id. */
export async function isLeftRunning({ pid, processStart: start }: GameNote): Promise<boolean> {
  if (!isThere(pid)) return false;
  return (await processStart(pid).catch(() => undefined)) === start;
}

/** Called when process `pid` has ended. If that was a wrapper, this waits for the game itself. */
export async function untilSaved({ pid }: GameNote, clock: Clock): Promise<void> {
  // If a new process has the id `pid`, the game has ended too: the id isn't reused before that.
  if (!isThere(pid)) await untilGone({ pid, exitCode: 0, signalCode: null }, clock);
}

/** A game that an earlier launcher has started. Its output and how it ends are lost. */
export function takeOverGame({ pid, instance, account, ...run }: GameNote): RunningGame {
  return {
    instance,
    account,
    process: {
      pid,
      exitCode: null,
      signalCode: null,
      kill: (signal) => process.kill(pid, signal),
    },
    monitor: { getCrashHint: () => undefined },
    state: 'running',
    startTime: run.startTime,
    nativesDir: run.nativesDir,
  };
}

export function whenLeftGameEnds({ process }: RunningGame, clock: Clock, end: () => void): void {
  const cancel = clock.every(LOOK_AGAIN_MS, async () => {
    if (isThere(process.pid!)) return;
    cancel();
    // The play time can only be recorded once the instances are loaded.
    await loadInstances();
    end();
  });
}
