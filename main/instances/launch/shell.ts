import { spawn, type SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { endedOrAborted } from '../../base/abort.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { signedExitCode } from '../../base/exit-code.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';
import { quoteForSh } from '../../base/quote-for-sh.ts';
import { endProcess } from './end-process.ts';

const log = createLogger('Game/Hooks');

export interface Invocation {
  executable: string;
  args: string[];
  options?: SpawnOptions;
}

export function shellInvocation(
  line: string,
  system: PlatformName = platformInfo.platform,
): Invocation {
  if (system !== 'win32') return { executable: '/bin/sh', args: ['-c', line] };
  return {
    // A bare "cmd.exe" would be looked for in the instance folder first.
    executable: process.env.ComSpec || 'cmd.exe',
    // With /s, cmd.exe removes only the outer quotes and takes the rest as it stands.
    args: ['/d', '/s', '/c', `"${line}"`],
    options: { windowsVerbatimArguments: true, windowsHide: true },
  };
}

/**
 * Quotes a program and its arguments for a shell's line. Each argument reaches the program as it
 * is: nothing in it is a command to the shell.
 */
export function quoteForShell(
  [program = '', ...args]: string[],
  system: PlatformName = platformInfo.platform,
): string {
  if (system !== 'win32') return [program, ...args].map(quoteForSh).join(' ');
  // The program's path is only put in quotes: if it were escaped, cmd.exe wouldn't find the file.
  return [`"${program}"`, ...args.map(quoteForCmd)].join(' ');
}

/**
 * Runs a command that the player set for before or after the game. Never fails. When `stop` is
 * aborted, this returns at once, while the command and all that it has started are being ended.
 */
export async function runHook(
  hook: 'pre-launch' | 'post-exit',
  command: string,
  folder: string,
  stop?: { signal: AbortSignal; clock: Clock },
): Promise<void> {
  log.info(`Running ${hook} command: ${command}`);
  const name = `${hook === 'pre-launch' ? 'Pre-launch' : 'Post-exit'} command`;
  const { executable, args, options } = shellInvocation(command);
  try {
    const shell = spawn(executable, args, {
      ...options,
      cwd: folder,
      stdio: 'ignore',
      // The shell leads a group of processes, which can be ended together.
      detached: !platformInfo.isWindows,
    });
    const exit = once(shell, 'exit') as Promise<[number | null, string | null]>;
    await endedOrAborted(exit, stop?.signal);
    if (stop?.signal.aborted) {
      void endProcess(shell, { name, clock: stop.clock });
      return;
    }
    const [code, signal] = await exit;
    if (code !== 0) throw new Error(`It ended with ${signedExitCode(code) ?? signal}`);
  } catch (error) {
    log.error(`${name} failed:`, errorMessage(error));
  }
}

/**
 * Both cmd.exe and the program read the result. A quote in `part` becomes two, not `\"`: only the
 * program knows that escape. For the program, backslashes before a quote are doubled. "%" is
 * special to cmd.exe even within quotes, so it is escaped outside them.
 */
function quoteForCmd(part: string): string {
  const inner = part
    // A line end would end the command.
    .replace(/[\r\n]+/g, ' ')
    .replace(/(\\*)(["%]|$)/g, (_, backslashes: string, next: string) => {
      const escaped = next === '%' ? '"^%"' : next && '""';
      return backslashes + backslashes + escaped;
    });
  return `"${inner}"`;
}
