import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { errorCode } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { ownProgramFile } from '../../base/own-programs.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';
import { withoutToken } from '../sharing/redaction.ts';
import type { LaunchCommand } from './command.ts';
import { quoteForShell, shellInvocation, type Invocation } from './shell.ts';

const log = createLogger('Game/Launch');

const COMMAND_MARK = '%command%';

/** cmd.exe takes 8191 characters, and the class path of a game alone is often longer. */
const MAX_CMD_LINE = 8000;
const HANDED_COMMAND = 'TARNWICK_COMMAND';

export interface StartOptions {
  instanceName: string;
  accessToken?: string | undefined;
  /** The player's own command, which is given the game's command and starts it. */
  wrapperCommand?: string | undefined;
  /** Whether the command's executable is already a program that chooses the graphics card. */
  hasGpuWrapper?: boolean;
}

/**
 * Starts the game. If its executable can't be run, the process has no `pid`, and `startFailure` tells
 * why. With a wrapper, the process may end with an exit code instead.
 */
export function startGame(command: LaunchCommand, options: StartOptions): ChildProcess {
  const { executable, args, options: shellOptions } = wrap(command, options);
  const isWrapped = executable !== command.executable;
  return spawn(executable, args, {
    ...shellOptions,
    cwd: command.cwd,
    env: { ...command.env, ...shellOptions?.env },
    stdio: ['ignore', 'pipe', 'pipe'],
    // The process may be only a script or a wrapper that starts the game. So it leads a group of
    // processes, which can be ended together. On Windows, a game without a wrapper must be
    // detached: else the system ends it with the launcher.
    detached: !platformInfo.isWindows || !isWrapped,
  });
}

/** Returns why a process without a `pid` has not started: Node.js tells it only after `spawn`. */
export async function startFailure(game: ChildProcess, command: LaunchCommand): Promise<Error> {
  const [error] = (await once(game, 'error')) as [Error];
  const lacksWrapper = errorCode(error) === 'ENOENT' && game.spawnfile !== command.executable;
  // With its code, the error would lead to the advice to repair the game.
  return lacksWrapper ? new Error(error.message) : error;
}

/** The command as people read it. It isn't safe for a shell. */
function commandLineText({ executable, args }: Invocation): string {
  return [`"${executable}"`, ...args.map((arg) => (arg.includes(' ') ? `"${arg}"` : arg))].join(
    ' ',
  );
}

function wrap(command: LaunchCommand, options: StartOptions): Invocation {
  const { instanceName, accessToken, hasGpuWrapper } = options;
  let wrapper = options.wrapperCommand?.trim();
  if (wrapper && hasGpuWrapper) {
    log.info('Dedicated GPU enabled: skipping wrapper command');
    wrapper = undefined;
  }
  if (wrapper?.includes(COMMAND_MARK)) {
    log.info(`Using wrapper command: ${wrapper}`);
    const readable = wrapper.replace(COMMAND_MARK, () => commandLineText(command));
    log.info(`Wrapped command: ${withoutToken(readable, accessToken)}`);
    return wrapInShell(command, wrapper);
  }

  const invocation = wrapper ? wrapInProgram(command, wrapper) : command;
  log.info(`Launching ${instanceName}`);
  log.info(`Executable: ${invocation.executable}`);
  log.info(`CWD: ${command.cwd}`);
  log.info('Full command:');
  log.info(withoutToken(commandLineText(invocation), accessToken));
  return { executable: invocation.executable, args: invocation.args };
}

/** For a wrapper such as "VARIABLE=1 program %command%". */
export function wrapInShell(
  { executable, args }: Invocation,
  wrapper: string,
  system: PlatformName = platformInfo.platform,
): Invocation {
  const lineWith = (parts: string[]): string => {
    const quoted = quoteForShell(parts, system);
    return wrapper.replace(COMMAND_MARK, () => quoted);
  };
  const command = [executable, ...args];
  const line = lineWith(command);
  if (system !== 'win32' || line.length <= MAX_CMD_LINE) return shellInvocation(line, system);
  const { options, ...shell } = shellInvocation(
    lineWith([process.execPath, ownProgramFile('handed-command'), HANDED_COMMAND]),
    system,
  );
  const handed = command.map((part) => part.replace(/[\r\n]+/g, ' ')).join('\n');
  return { ...shell, options: { ...options, env: { [HANDED_COMMAND]: handed } } };
}

/**
 * For a wrapper such as "program --option", which gets the command as further arguments. Parts
 * with blanks, such as the paths of most programs on Windows, stand in quotation marks.
 */
function wrapInProgram({ executable, args }: Invocation, wrapper: string): Invocation {
  const words = wrapper.matchAll(/"([^"]+)"|\S+/g);
  const [program = '', ...programArgs] = Array.from(words, ([word, quoted]) => quoted ?? word);
  log.info(`Using wrapper: ${program}`);
  return { executable: program, args: [...programArgs, executable, ...args] };
}
