import { spawn } from 'node:child_process';
import type { Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { isThere } from '../../base/processes.ts';
import { windowsProgram } from '../../base/windows-program.ts';
import type { GameProcess } from './running-game.ts';

const log = createLogger('Game/Stop');

/** A process that doesn't end when it is asked to is given this long. */
const STOP_ESCALATION_MS = 10_000;
/** A large world may take longer to be saved. */
const LONGEST_SAVE_MS = 2 * 60_000;
const LOOK_AT_FILES_MS = 1000;
const LOOK_AGAIN_MS = 100;
/** If the next look comes later than that, the computer has slept. */
const SLEPT_MS = 5000;

interface End {
  /** For the log. */
  name: string;
  clock: Clock;
  /** Whether force would break off what it writes. */
  isSaving?: () => Promise<boolean>;
}

/**
 * Asks a game or a command of the player's to end, with all that it has started, and forces it after
 * a while. A shell around a game is gone at once, while the game still saves its world: resolves
 * when that has ended too.
 */
export async function endProcess(
  process: GameProcess,
  { name, clock, isSaving = async () => false }: End,
): Promise<void> {
  const force = (): void => {
    log.warn(`${name} ignored SIGTERM, sending SIGKILL`);
    attempt(() => signalAll(process, 'SIGKILL'), 'Failed to force stop process:');
  };
  const onUnheard = async (): Promise<void> => {
    if (!(await isSaving())) force();
  };
  attempt(() => signalAll(process, 'SIGTERM', onUnheard), 'Failed to stop process:');

  let patience = LONGEST_SAVE_MS;
  let untilForce = STOP_ESCALATION_MS;
  while (isAlive(process) && untilForce > 0) {
    const start = clock.now();
    await pause(clock);
    patience -= LOOK_AGAIN_MS;
    untilForce -= LOOK_AGAIN_MS;
    // The game has slept with the computer too, and needs its time now.
    if (clock.now() - start > SLEPT_MS) untilForce = STOP_ESCALATION_MS;
    if (untilForce === 0 && patience > 0 && (await isSaving())) untilForce = LOOK_AT_FILES_MS;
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

/** Calls back if none of the processes could be asked to end. */
function signalAll(
  child: GameProcess,
  signal: 'SIGTERM' | 'SIGKILL',
  onUnheard = (): unknown => undefined,
): void {
  const { pid } = child;
  if (pid === undefined) return;
  if (platformInfo.isWindows) {
    endTree(pid, { isForced: signal === 'SIGKILL', onUnheard });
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
function endTree(
  pid: number,
  { isForced, onUnheard }: { isForced: boolean; onUnheard: () => unknown },
): void {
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
    // The game has no window yet, or none any more.
    else if (!wasAsked) onUnheard();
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
