import { spawn } from 'node:child_process';

// Starts a command that is too long for the shell's line. Its program and arguments, one per line,
// are in an environment variable. The name of that variable is this script's only argument.

const variable = process.argv[2]!;
const { [variable]: command = '', ...env } = process.env;
const [program = '', ...args] = command.split('\n');
const child = spawn(program, args, { env, stdio: 'inherit' });
child.on('error', (error) => {
  console.error(error.message);
  process.exitCode = 1;
});
child.on('exit', (code) => (process.exitCode = code ?? 1));
