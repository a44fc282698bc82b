import { spawn } from 'node:child_process';

/**
 * Marks a start by Windows itself, at login for one. It opens a console window for the process, which
 * would stay as long as the program. JavaScript, as the program's entry tells.
 */
export const WITHOUT_CONSOLE = '--without-console';

/**
 * Starts the program again on its own, and ends this process with its console.
 * @param {string[]} args
 * @returns {never}
 */
export function goOnWithoutConsole(args) {
  const rest = args.filter((arg) => arg !== WITHOUT_CONSOLE);
  const [file, entry = ''] = process.argv;
  spawn(/** @type {string} */ (file), [...process.execArgv, entry, ...rest], {
    detached: true,
    stdio: 'ignore',
  });
  process.exit(0);
}
