import { spawn } from 'node:child_process';

/**
 * Holds a program and its arguments, one a line, for a shell whose lines are too short for them. This
 * file, which the shell runs in their place, starts the program. JavaScript, because it need not wait
 * for a compiler.
 */
export const HANDED_COMMAND = 'TARNWICK_COMMAND';

if (import.meta.main) {
  const { [HANDED_COMMAND]: command = '', ...env } = process.env;
  const [program = '', ...args] = command.split('\n');
  const child = spawn(program, args, { env, stdio: 'inherit' });
  child.on('error', (error) => {
    console.error(error.message);
    process.exitCode = 1;
  });
  child.on('exit', (code) => (process.exitCode = code ?? 1));
}
