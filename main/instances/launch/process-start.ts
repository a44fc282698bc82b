import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { platformInfo } from '../../base/platform-info.ts';

/**
 * When a process was started, in the system's own words: together with its id that names it for
 * good, since ids are given again. Fails for a process that is gone.
 */
export async function processStart(pid: number): Promise<string> {
  switch (platformInfo.platform) {
    case 'win32':
      return (await import('../../platform/win32/process-start.ts')).windowsProcessStart(pid);
    case 'darwin':
      return (await promisify(execFile)('/bin/ps', ['-o', 'lstart=', '-p', String(pid)])).stdout;
    default:
      return linuxProcessStart(pid);
  }
}

/**
 * Counted from the start of the system, which has an id of its own. It reads at once: until a game is
 * noted, the end of the launcher would lose it.
 */
function linuxProcessStart(pid: number): string {
  const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8');
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
  // The name of the program stands in brackets, and may hold anything.
  const afterName = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return `${boot.trim()} ${afterName[19]}`;
}
