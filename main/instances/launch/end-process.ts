import { spawn } from 'node:child_process';
import type { Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { windowsProgram } from '../../base/windows-program.ts';
import type { GameProcess } from './running-game.ts';

const log = createLogger('Game/Stop');

/** A process that doesn't end when it is asked to is given this long. */
const STOP_ESCALATION_MS = 10_000;
const LOOK_AGAIN_MS = 100;

/**
 * Asks a game or a command of the player's to end, with all that it has started, and forces it
 * after a while. The name is for the log.
 */
export function endProcess(process: GameProcess, name: string, clock: Clock): void {
  try {
    signalAll(process, 'SIGTERM');
  } catch (error) {
    log.error('Failed to stop process:', errorMessage(error));
  }
  clock.after(STOP_ESCALATION_MS, () => {
    if (!isAlive(process)) return;
    log.warn(`${name} ignored SIGTERM, sending SIGKILL`);
    try {
      signalAll(process, 'SIGKILL');
    } catch (error) {
      log.error('Failed to force stop process:', errorMessage(error));
    }
  });
}

/** Whether the process, or something that it has started, still runs. */
export function isAlive(process: GameProcess): boolean {
  const { pid, exitCode, signalCode } = process;
  if (pid === undefined) return false;
  if (!platformInfo.isWindows && isThere(-pid)) return true;
  return exitCode === null && signalCode === null && isThere(pid);
}

/**
 * A shell around a game that was asked to end is gone at once, while the game still saves its world.
 * Resolves when that has ended too.
 */
export async function waitUntilGone(process: GameProcess, clock: Clock): Promise<void> {
  const until = clock.now() + STOP_ESCALATION_MS + 10 * LOOK_AGAIN_MS;
  while (isAlive(process) && clock.now() < until) {
    await new Promise<void>((resolve) => clock.after(LOOK_AGAIN_MS, resolve));
  }
}

function signalAll(child: GameProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (platformInfo.isWindows) {
    endTree(pid, { isForced: signal === 'SIGKILL' });
    return;
  }
  // It leads a group, unless it has just gone.
  if (isThere(-pid)) process.kill(-pid, signal);
  else child.kill(signal);
}

/**
 * Windows knows no signals: it closes the windows of a process and of what that one has started, or
 * ends them on the spot. A game whose window is closed saves its world first.
 */
function endTree(pid: number, { isForced }: { isForced: boolean }): void {
  const args = ['/pid', String(pid), '/T', ...(isForced ? ['/F'] : [])];
  const taskkill = spawn(windowsProgram('taskkill.exe'), args, {
    // It must do its work also when the launcher ends at this moment.
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // It prints a line for each process that it could ask. A shell around the game has no window, and
  // the exit code is that of a failure then, while the game saves its world.
  let wasAsked = false;
  taskkill.stdout.on('data', () => (wasAsked = true));
  taskkill.on('error', (error) => log.warn('There is no taskkill:', errorMessage(error)));
  taskkill.on('close', (code) => {
    if (code === 0) return;
    if (isForced) endDirectly(pid);
    // The game has no window yet.
    else if (!wasAsked) endTree(pid, { isForced: true });
  });
}

/** Without what it has started. */
function endDirectly(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch (error) {
    // Gone already, which was the aim.
    if (errorCode(error) !== 'ESRCH') log.error('Failed to stop process:', errorMessage(error));
  }
}

/** Whether there is a process with an id, or with a negative one the group that it leads. */
export function isThere(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // It belongs to somebody else.
    return errorCode(error) === 'EPERM';
  }
}
