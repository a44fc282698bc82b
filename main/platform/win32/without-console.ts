import { spawn } from 'node:child_process';

/**
 * Marks a start by Windows itself, for example at login. Windows then opens a console window, which would
 * stay as long as the process runs.
 */
export const WITHOUT_CONSOLE = '--without-console';

/** Starts the program again without a console, then ends this process, which closes its console. */
export function goOnWithoutConsole(args: string[]): never {
  const rest = args.filter((arg) => arg !== WITHOUT_CONSOLE);
  const [file, entry = ''] = process.argv;
  spawn(file!, [...process.execArgv, entry, ...rest], {
    detached: true,
    stdio: 'ignore',
  });
  process.exit(0);
}
