import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** The Java executable that the player chose for an instance. */
export function customJavaPath({ javaPath }: Pick<InstanceRecord, 'javaPath'>): string | undefined {
  return javaPath?.trim() || undefined;
}
