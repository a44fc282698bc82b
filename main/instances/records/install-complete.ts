import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/**
 * Whether an installation has brought all that the instance plays with. A built-in instance, which
 * gets another version with each release, is asked about one: without it, whether there ever was one.
 */
export function isInstallComplete(record: InstanceRecord, versionId?: string): boolean {
  if (!isDefaultInstance(record)) return record.installComplete !== false;
  const { installedVersion } = record;
  return installedVersion !== undefined && (versionId ?? installedVersion) === installedVersion;
}
