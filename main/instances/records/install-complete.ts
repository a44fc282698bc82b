import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/**
 * Whether an installation has brought all that the instance plays with. A built-in instance plays
 * another version after each release: `versionId` names the one to ask about, else any one counts.
 */
export function isInstallComplete(record: InstanceRecord, versionId?: string): boolean {
  if (!isDefaultInstance(record)) return record.installComplete !== false;
  const { installedVersion } = record;
  return installedVersion !== undefined && (versionId ?? installedVersion) === installedVersion;
}
