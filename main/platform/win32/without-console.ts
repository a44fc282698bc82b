import { spawn } from 'node:child_process';

/**
 * Marks a start by Windows itself, at login for one. It opens a console window for the process, which
 * would stay as long as the program.
 */
export const WITHOUT_CONSOLE = '--without-console';

/** Starts the program again on its own, and ends this process with its console. */
export function goOnWithoutConsole(args: string[]): never {
  const rest = args.filter((arg) => arg !== WITHOUT_CONSOLE);
  const [file, entry = ''] = process.argv;
  spawn(file!, [...process.execArgv, entry, ...rest], {
    detached: true,
    stdio: 'ignore',
  });
  process.exit(0);
}
