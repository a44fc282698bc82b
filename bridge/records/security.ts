/** Traces that a known family of malware left on this machine. */
export interface ThreatReport {
  id: 'fractureiser' | 'weedhack';
  foundPaths: string[];
  /** A public page about the family and how to get rid of it. */
  infoUrl: string;
}

export type ModRemovalReason = 'incompatible-name' | 'malicious-hash' | 'malicious-weedhack';

/** A mod file that the malware scan deleted. */
export interface RemovedMod {
  path: string;
  filename: string;
  reason: ModRemovalReason;
  hash?: string;
}

export interface ManualScanResult {
  threats: ThreatReport[];
  removed: { instanceId: string; filename: string; reason: ModRemovalReason }[];
  /** Something could not be checked, so there may be malware that wasn't found. */
  incomplete: boolean;
}

export interface HostsScanResult {
  /** True only on Windows. */
  supported: boolean;
  path: string;
  entries: HostsEntry[];
}

/** A host that the launcher or the game needs, and that the hosts file redirects. */
export interface HostsEntry {
  /** Counted from 1. A line that redirects two hosts has two entries. */
  line: number;
  ip: string;
  hostname: string;
  raw: string;
}

export type HostsRepairResult =
  | { ok: true; backupPath: string; /** Number of lines. */ commented: number }
  | {
      ok: false;
      reason: 'unsupported' | 'nothing-to-do' | 'cancelled' | 'write-failed' | 'verify-failed';
    };
