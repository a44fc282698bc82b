import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/**
 * Whether the instance's version is completely installed. A built-in instance changes its version
 * with each release: `versionId` is the one to look for. Without it, any installed version counts.
 */
export function isInstallComplete(record: InstanceRecord, versionId?: string): boolean {
  if (!isDefaultInstance(record)) return record.installComplete !== false;
  const { installedVersion } = record;
  return installedVersion !== undefined && (versionId ?? installedVersion) === installedVersion;
}
