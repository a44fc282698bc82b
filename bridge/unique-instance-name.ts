import type { InstanceRecord } from './records/instances.ts';

const LAST_NUMBER = 999;

/** Adds " (2)" and so on to a name that an instance already has. Letter case is ignored. */
export function uniqueInstanceName(
  name: string,
  instances: readonly Pick<InstanceRecord, 'name'>[],
): string {
  const taken = new Set(instances.map((instance) => instance.name.toLowerCase()));
  if (!taken.has(name.toLowerCase())) return name;
  for (let number = 2; number <= LAST_NUMBER; number++) {
    const candidate = `${name} (${number})`;
    if (!taken.has(candidate.toLowerCase())) return candidate;
  }
  return name;
}
