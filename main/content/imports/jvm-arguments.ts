import { tokenizeJvmArgs } from '../../../bridge/jvm-args.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instance/Import');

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

/** Switches, numbers and the modes of a collector; no names of files, commands or classes. */
const TUNING = [
  /^-XX:(?!.*(?:File|OnError))(?:[+-]\w+|\w+=\d+[kmgt]?|Shenandoah\w+=\w+)$/i,
  /^-X(?:ss|mn)\d+[kmg]?$/i,
  /^-Dfml\.(?!.*mod)[\w.]+=(?:true|false|confirm|cancel|\d+)$/i,
];

/**
 * Of the JVM arguments in a stranger's file, those that only tune the game. Others run programs or
 * send the player's token elsewhere.
 */
export function keepTuningArgs(args: unknown): string[] {
  const texts = Array.isArray(args) ? args.map(String) : [];
  const kept = texts.filter((arg) => TUNING.some((form) => form.test(arg)));
  const dropped = texts.filter((arg) => !kept.includes(arg));
  if (dropped.length > 0) log.warn('Left out JVM arguments of a pack:', dropped.join(' '));
  return kept;
}
