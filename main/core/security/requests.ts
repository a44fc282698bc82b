/*
 * Answers requests about malware traces on the machine and about hosts file lines that redirect
 * launcher domains. Both scans log their findings as a warning before they return them, so the log
 * shows what was found whatever the user chooses next. The repair is handed on as it is, and the
 * two answers to a threat warning end in a log line or in the exit of the launcher.
 */
import { API } from '../../../bridge/api.ts';
import type { HostsScanResult, ThreatReport } from '../../../bridge/records/security.ts';
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import { serve } from '../bridge.ts';
import { scanHostsFile } from './hosts-file.ts';
import { repairHostsFile } from './hosts-repair.ts';
import { detectInfectionMarkers } from './threats.ts';

const log = createLogger('Security');

/** Requests about malware on the machine and about the hosts file. Mods are scanned elsewhere. */
export function registerSecurityRequests(): void {
  serve(API.security, {
    scanSystemThreats: () => ({ threats: scanSystemThreats() }),
    scanHosts,
    repairHosts: () => repairHostsFile(),
    threatAcknowledge: () => log.info('User chose to continue'),
    threatQuit: () => {
      log.info('User chose to quit');
      // The choice is logged before this call, since the process ends here.
      getPlatform().app.exitNow();
    },
  });
}

export function scanSystemThreats(): ThreatReport[] {
  const threats = detectInfectionMarkers();
  for (const { id, foundPaths } of threats) {
    log.warn(`Detected ${id} infection markers:`, foundPaths);
  }
  return threats;
}

function scanHosts(): HostsScanResult {
  const result = scanHostsFile();
  if (result.entries.length > 0) {
    log.warn(
      'Hosts file redirects launcher domains:',
      result.entries.map(({ raw }) => raw),
    );
  }
  return result;
}
