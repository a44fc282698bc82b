import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { endedOrAborted, unlessAborted } from '../../base/abort.ts';
import type { Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { withWorldsLock } from '../../core/instance-lock.ts';
import { isQuitting } from '../../core/quitting.ts';
import { appSettings } from '../../core/settings.ts';
import { loadInstances } from '../records/instance-manager.ts';
import { effectiveLaunchOptions } from './launch-options.ts';
import type { LaunchTools } from './prepare-launch.ts';
import { runHook } from './shell.ts';

const log = createLogger('Game/Exit');

/** How long the next launch, or work on the worlds, waits for a command to end. */
const PATIENCE_MS = 2 * 60_000;
/** A command that runs for longer is seen as a program that stays open. No launch waits for it. */
const LONGEST_COMMAND_MINUTES = 10;

const TURNS_COMPUTER_OFF = /\b(?:shut ?down|poweroff|halt|hibernate|suspend|SetSuspendState)\b/i;

interface LeftCommand {
  /** Resolves when the game has written its worlds. */
  saved: Promise<void>;
  /** Whether a game of the instance runs by now. */
  isPlayed: () => boolean;
  /** Called before the command starts, or when none is to run. */
  begin: () => void;
}

/**
 * Runs the players' own commands after their games. Some players put their worlds away with such a
 * command, and fetch them back with the pre-launch command.
 */
export class PostExitCommands {
  /** The running commands by instance id. A command that takes long is forgotten, but runs on. */
  readonly #running = new Map<string, Promise<void>>();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Runs the instance's post-exit command to its end, if it has one. Calls `begin` just before. */
  run(instance: InstanceRecord, begin: () => void): Promise<void> {
    return this.#follow(instance.id, runLocked(instance, begin));
  }

  /** Runs the post-exit command of a game that ended while the launcher was closed. */
  makeUp(instanceId: string, { saved, isPlayed, begin }: LeftCommand): Promise<void> {
    const run = async (): Promise<void> => {
      await saved;
      const instance = (await loadInstances()).getInstance(instanceId);
      // If the instance is being played again, the command runs after that game instead. `this.run`
      // counts the command's minutes from now on: the wait for the data folder may have been long.
      if (instance && !isPlayed() && isStillWanted(instance)) await this.run(instance, begin);
      else begin();
    };
    return this.#follow(instanceId, run());
  }

  /** Waits for the last game's post-exit command if this launch has a pre-launch command. */
  async waitBefore(
    instance: InstanceRecord,
    { signal, report }: Pick<LaunchTools, 'signal' | 'report'>,
  ): Promise<void> {
    const command = this.#running.get(instance.id);
    if (!command || !effectiveLaunchOptions(instance, appSettings).preLaunchCommand) return;
    report('Waiting for the post-exit command');
    await unlessAborted(endedOrAborted(command, AbortSignal.timeout(PATIENCE_MS)), signal);
  }

  async #follow(instanceId: string, command: Promise<void>): Promise<void> {
    this.#running.set(instanceId, command);
    const forget = (): void => {
      if (this.#running.get(instanceId) === command) this.#running.delete(instanceId);
    };
    // Counts minutes: one long timer might go on while the computer and the command sleep.
    let minutes = 0;
    const stopCounting = this.#clock.every(60_000, () => {
      if (++minutes === LONGEST_COMMAND_MINUTES) forget();
    });
    try {
      await command;
    } catch (error) {
      log.error(`No post-exit command for ${instanceId}:`, error);
    }
    stopCounting();
    forget();
  }
}

/**
 * Whether to run the post-exit command of a game that ended while the launcher was closed. False
 * if the command turns the computer off, unless it may also store worlds for a pre-launch command.
 */
function isStillWanted(instance: InstanceRecord): boolean {
  const { preLaunchCommand, postExitCommand } = effectiveLaunchOptions(instance, appSettings);
  return Boolean(preLaunchCommand) || !TURNS_COMPUTER_OFF.test(postExitCommand ?? '');
}

/** Runs the command. Meanwhile, nobody begins to copy, move or delete the worlds. */
async function runLocked(instance: InstanceRecord, begin: () => void): Promise<void> {
  const { postExitCommand } = effectiveLaunchOptions(instance, appSettings);
  if (!postExitCommand) return begin();
  // Windows would end the command with the launcher. The launcher's next start runs it instead.
  if (isQuitting() && platformInfo.isWindows) return;
  begin();
  // The command doesn't wait for the worlds' lock. The next launch waits for the command only for a
  // while, and would fetch the old worlds if the lock kept the command from storing the new ones.
  const command = runHook('post-exit', postExitCommand, instance.directory);
  void withWorldsLock(instance.id, () => endedOrAborted(command, AbortSignal.timeout(PATIENCE_MS)));
  await command;
}
