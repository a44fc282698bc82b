import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { HostsEntry, HostsScanResult } from '../../../bridge/records/security.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { windowsFolder } from '../../base/windows-program.ts';
import { isLauncherDomain, normalizeHost } from './launcher-domains.ts';

/** Paths in the Windows folder. A 32-bit program reaches the real System32 as `Sysnative`. */
const HOSTS_FILES = ['System32', 'Sysnative'].map((name) => path.join(name, 'drivers/etc/hosts'));

/** The lines of the system's hosts file that send one of the launcher's hosts elsewhere. */
export function scanHostsFile(
  system = { isWindows: platformInfo.isWindows, folder: windowsFolder(), arch: process.arch },
): HostsScanResult {
  if (!system.isWindows) return { supported: false, path: '', entries: [] };
  const [usual = '', ...others] = HOSTS_FILES.map((file) => path.join(system.folder, file));
  for (const file of system.arch === 'ia32' ? [usual, ...others] : [usual]) {
    try {
      return { supported: true, path: file, entries: parseHosts(readFileSync(file, 'latin1')) };
    } catch {
      // Tries the next path. If no file can be read, the hosts file counts as empty.
    }
  }
  return { supported: true, path: usual, entries: [] };
}

export function parseHosts(text: string): HostsEntry[] {
  return text.split(/\r?\n/).flatMap((line, at) => {
    const [ip = '', ...names] = line.split('#', 1)[0]!.trim().split(/\s+/);
    if (!/^[\da-f.:]+$/i.test(ip)) return [];
    return names
      .filter(isLauncherDomain)
      .map((name) => ({ line: at + 1, ip, hostname: normalizeHost(name), raw: line.trim() }));
  });
}
