import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import type { Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { isThere } from '../../base/processes.ts';
import { windowsProgram } from '../../base/windows-program.ts';
import type { GameProcess } from './running-game.ts';

const log = createLogger('Game/Stop');

/** How long a process may take to end before it is killed. */
const STOP_ESCALATION_MS = 10_000;
/** How long it may take if it is still saving a large world. */
const LONGEST_SAVE_MS = 2 * 60_000;
const LOOK_AT_FILES_MS = 1000;
/** Windows may date a file only when it is closed. The game keeps a world's files open. */
const LOOK_AT_FILES_ON_WINDOWS_MS = 20_000;
/** A process that has written within this time is still saving. */
const JUST_NOW_MS = 10_000;
const LOOK_AGAIN_MS = 100;
/** If more time than this passes between two looks, the computer has slept. */
const SLEPT_MS = 5000;

interface End {
  /** For the log. */
  name: string;
  clock: Clock;
  /** Whether the process has written files after that time which a kill would damage. */
  isSaving?: (since: number) => Promise<boolean>;
}

/**
 * Asks a game, or a command of the player's, to end with all that it has started, and kills what
 * still runs after a while. Resolves when all these processes have ended, not only the first: a
 * wrapper command may end while its game is still saving the world.
 */
export async function endProcess(
  process: GameProcess,
  { name, clock, isSaving = async () => false }: End,
): Promise<void> {
  const force = (): void => {
    log.warn(`${name} ignored SIGTERM, sending SIGKILL`);
    attempt(() => signalAll(process, 'SIGKILL'), 'Failed to force stop process:');
  };
  let lookedAt = clock.now();
  const isStillSaving = (): Promise<boolean> => {
    const since = Math.min(lookedAt, clock.now() - JUST_NOW_MS);
    lookedAt = clock.now();
    return isSaving(since);
  };
  const onUnheard = async (): Promise<void> => {
    if (!(await isStillSaving())) force();
  };
  attempt(() => signalAll(process, 'SIGTERM', onUnheard), 'Failed to stop process:');

  let patience = LONGEST_SAVE_MS;
  let untilForce = STOP_ESCALATION_MS;
  while (isAlive(process) && untilForce > 0) {
    const start = clock.now();
    await pause(clock);
    patience -= LOOK_AGAIN_MS;
    untilForce -= LOOK_AGAIN_MS;
    // The game slept with the computer, so it gets the full time again.
    if (clock.now() - start > SLEPT_MS) untilForce = STOP_ESCALATION_MS;
    if (untilForce === 0 && patience > 0 && (await isStillSaving())) {
      untilForce = platformInfo.isWindows ? LOOK_AT_FILES_ON_WINDOWS_MS : LOOK_AT_FILES_MS;
    }
  }
  if (!isAlive(process)) return;
  force();
  await untilGone(process, clock, 10 * LOOK_AGAIN_MS);
}

/** Resolves when the process and all that it has started have ended, or after `patience`. */
export async function untilGone(
  process: Parameters<typeof isAlive>[0],
  clock: Clock,
  patience = LONGEST_SAVE_MS,
): Promise<void> {
  for (let left = patience; left > 0 && isAlive(process); left -= LOOK_AGAIN_MS) await pause(clock);
}

/** Whether the process, or something that it has started, still runs. */
export function isAlive(process: Omit<GameProcess, 'kill'>): boolean {
  const { pid, exitCode, signalCode } = process;
  if (pid === undefined) return false;
  if (!platformInfo.isWindows && isThere(-pid)) return true;
  return exitCode === null && signalCode === null && isThere(pid);
}

function pause(clock: Clock): Promise<void> {
  return new Promise((resolve) => clock.after(LOOK_AGAIN_MS, resolve));
}

function attempt(signal: () => void, complaint: string): void {
  try {
    signal();
  } catch (error) {
    log.error(complaint, errorMessage(error));
  }
}

/** On Windows, calls `onUnheard` if none of the processes could be asked to end. */
function signalAll(
  child: GameProcess,
  signal: 'SIGTERM' | 'SIGKILL',
  onUnheard = (): unknown => undefined,
): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (platformInfo.isWindows) {
    void endTree(pid, { isForced: signal === 'SIGKILL', onUnheard });
    return;
  }
  // The negative id stands for the process and all that it has started.
  if (isThere(-pid)) process.kill(-pid, signal);
  else child.kill(signal);
}

/**
 * Windows has no signals. Instead, `taskkill` closes the windows of a process and of all that it
 * has started, or kills them at once. A game whose window is closed saves its world first.
 */
async function endTree(
  pid: number,
  { isForced, onUnheard }: { isForced: boolean; onUnheard: () => unknown },
): Promise<void> {
  const all = await taskkill(pid, '/T', ...(isForced ? ['/F'] : []));
  if (all.succeeded) return;
  if (isForced) {
    endDirectly(pid);
    return;
  }
  // Some mods start a program without a window. That can't be asked, and then neither is the game.
  const alone = await taskkill(pid);
  // A game that is still starting has no window either.
  if (!all.hasAsked && !alone.hasAsked) onUnheard();
}

async function taskkill(
  pid: number,
  ...options: string[]
): Promise<{ succeeded: boolean; hasAsked: boolean }> {
  try {
    const program = spawn(windowsProgram('taskkill.exe'), ['/pid', String(pid), ...options], {
      // `taskkill` must finish its work even if the launcher ends now.
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    // `taskkill` prints a line for each process that it asks to end. If it can't ask one of them,
    // its exit code means failure, even if it has asked the others.
    const [printed, [code]] = await Promise.all([text(program.stdout), once(program, 'close')]);
    return { succeeded: code === 0, hasAsked: printed !== '' };
  } catch (error) {
    log.warn('There is no taskkill:', errorMessage(error));
    return { succeeded: false, hasAsked: false };
  }
}

/** Kills only the process itself, not what it has started. */
function endDirectly(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch (error) {
    // Gone already, which was the aim.
    if (errorCode(error) !== 'ESRCH') log.error('Failed to stop process:', errorMessage(error));
  }
}
