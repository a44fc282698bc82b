import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { platformInfo } from '../../base/platform-info.ts';

/**
 * Returns when a process was started, in the system's own format. Process ids are used again, but
 * an id and this time together belong to one process only. Fails for a process that is gone.
 */
export async function processStart(pid: number): Promise<string> {
  switch (platformInfo.platform) {
    case 'win32':
      return (await import('../../platform/win32/process-start.ts')).windowsProcessStart(pid);
    case 'darwin':
      return macProcessStart(pid);
    default:
      return linuxProcessStart(pid);
  }
}

/**
 * `ps` writes the time as the environment says. That differs between a start in Terminal and one by
 * the app, and a game may run through both.
 */
async function macProcessStart(pid: number): Promise<string> {
  const args = ['-o', 'lstart=', '-p', String(pid)];
  const { stdout } = await promisify(execFile)('/bin/ps', args, { env: { LC_ALL: 'C' } });
  return stdout;
}

/**
 * Returns the id of the system's start, and the time from then to the process's start. Reads
 * synchronously, so that a new game is noted at once, before the launcher can be closed.
 */
function linuxProcessStart(pid: number): string {
  const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8');
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
  // The name of the program stands in brackets, and may hold anything.
  const afterName = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return `${boot.trim()} ${afterName[19]}`;
}
