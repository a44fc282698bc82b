import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { platformInfo } from '../../base/platform-info.ts';

/**
 * When a process was started, as the system writes it. Ids are used again, but with this time they
 * name one process for good. Fails for a process that is gone.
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
 * The time since the system's start, behind the id of that start. Read synchronously: a launcher
 * that ends before a game is noted loses it.
 */
function linuxProcessStart(pid: number): string {
  const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8');
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
  // The name of the program stands in brackets, and may hold anything.
  const afterName = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return `${boot.trim()} ${afterName[19]}`;
}
