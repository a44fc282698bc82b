import { spawn } from 'node:child_process';

/** Runs in another process, which waits until the process `pid` has ended, then starts `file`. */
const WAITER = `
const [pid, file, ...args] = process.argv.slice(1);
const isRunning = () => {
  try {
    process.kill(Number(pid), 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
};
const timer = setInterval(() => {
  if (isRunning()) return;
  clearInterval(timer);
  require('node:child_process').spawn(file, args, { detached: true, stdio: 'ignore' }).unref();
}, 50);
`;

/** Starts a program once this process has ended. */
export function startAfterEnd(file: string, args: string[]): void {
  const waiter = spawn(process.execPath, ['-e', WAITER, String(process.pid), file, ...args], {
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  });
  waiter.unref();
}
