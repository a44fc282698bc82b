import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/**
 * Whether the instance's version is completely installed. A built-in instance plays a new version
 * after each release: `versionId` says which one is meant. Without it, any installed one counts.
 */
export function isInstallComplete(record: InstanceRecord, versionId?: string): boolean {
  if (!isDefaultInstance(record)) return record.installComplete !== false;
  const { installedVersion } = record;
  return installedVersion !== undefined && (versionId ?? installedVersion) === installedVersion;
}
