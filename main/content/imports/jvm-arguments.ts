import { tokenizeJvmArgs } from '../../../bridge/jvm-args.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';

/** MiB; a number without a unit is in bytes. */
const UNITS: Record<string, number> = { g: 1024, m: 1, k: 1 / 1024, '': 1 / 1024 ** 2 };

/** What an instance takes of another launcher's JVM arguments. The memory has its own setting. */
export function parseJvmArgs(text = ''): Pick<InstanceRecord, 'memoryMax' | 'jvmArgs'> {
  let memoryMax: number | undefined;
  const jvmArgs = tokenizeJvmArgs(text).filter((argument) => {
    const [, size, unit = ''] = /^-Xmx(\d+)([gmkGMK]?)$/.exec(argument) ?? [];
    if (size) memoryMax = Math.round(Number(size) * UNITS[unit.toLowerCase()]!);
    return !size && !argument.startsWith('-Xms');
  });
  return { ...(memoryMax && { memoryMax }), ...(jvmArgs.length > 0 && { jvmArgs }) };
}
