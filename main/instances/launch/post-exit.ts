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

/** The next launch, or work on the worlds, waits that long for a command. */
const PATIENCE_MS = 2 * 60_000;
/** A large world may take that long to be put away. What runs for longer is a program that stays. */
const LONGEST_COMMAND_MINUTES = 10;

const TURNS_COMPUTER_OFF = /\b(?:shut ?down|poweroff|halt|hibernate|suspend|SetSuspendState)\b/i;

interface LeftCommand {
  /** Resolves when the game has written its worlds. */
  saved: Promise<void>;
  /** Whether a game of the instance runs by now. */
  isPlayed: () => boolean;
  /** Called before the command starts, or instead of it. */
  begin: () => void;
}

/**
 * Runs the players' own commands after their games. Some put their worlds away with one, and fetch
 * them with the command before the next game.
 */
export class PostExitCommands {
  /** By instance, until they have ended or run for too long. */
  readonly #running = new Map<string, Promise<void>>();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Resolves when the command has ended, if there is one; `begin` is called before it starts. */
  run(instance: InstanceRecord, begin: () => void): Promise<void> {
    return this.#follow(instance.id, runLocked(instance, begin));
  }

  /** Runs the command of a game that has ended while no launcher ran. */
  makeUp(instanceId: string, { saved, isPlayed, begin }: LeftCommand): Promise<void> {
    const run = async (): Promise<void> => {
      await saved;
      const instance = (await loadInstances()).getInstance(instanceId);
      // If the instance is played again by now, the command runs after that game. The minutes count
      // only from here on: the wait for the data folder may have been long.
      if (instance && !isPlayed() && isStillWanted(instance)) await this.run(instance, begin);
      else begin();
    };
    return this.#follow(instanceId, run());
  }

  /** Lets the command after the last game end if this launch begins with a command too. */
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
    // While the computer sleeps, so does the command. A single timer might go on.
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
 * False for a command that turns the computer off: the player has just turned it on. But when the
 * next game begins with a command too, this one may have worlds to put away first.
 */
function isStillWanted(instance: InstanceRecord): boolean {
  const { preLaunchCommand, postExitCommand } = effectiveLaunchOptions(instance, appSettings);
  return Boolean(preLaunchCommand) || !TURNS_COMPUTER_OFF.test(postExitCommand ?? '');
}

/** Until it ends, nobody begins to copy, move or delete the worlds. */
async function runLocked(instance: InstanceRecord, begin: () => void): Promise<void> {
  const { postExitCommand } = effectiveLaunchOptions(instance, appSettings);
  if (!postExitCommand) return begin();
  // Windows would end it halfway, with the launcher. The next start makes up for it.
  if (isQuitting() && platformInfo.isWindows) return;
  begin();
  // Starts at once, even while a world is being copied: the next game would else fetch old worlds.
  const command = runHook('post-exit', postExitCommand, instance.directory);
  void withWorldsLock(instance.id, () => endedOrAborted(command, AbortSignal.timeout(PATIENCE_MS)));
  await command;
}
