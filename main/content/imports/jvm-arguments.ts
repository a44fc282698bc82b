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

/** Endings of options that take a number. For others, "1" could be a command or a file to load. */
const AMOUNT =
  'Activity|AVX|Bytes|Count|Delay|Factor|Interval|Level|Limit|Millis|PerMB|Percent|Percentage|Policy|' +
  'Ratio|Size|SSE|Style|Target|Threads|Threshold|Tolerance';

/** Switches, numbers and the modes of a collector; no names of files, commands or classes. */
const TUNING = [
  // To print what it has compiled, Java loads a library that may lie in the game's folder.
  /^-XX:[+-](?!\w*(?:File|Print))\w+$/,
  new RegExp(`^-XX:\\w+(?:${AMOUNT})=\\d+[kmgt]?$`, 'i'),
  /^-XX:Shenandoah\w+=\w+$/,
  /^-X(?:ss|mn)\d+[kmg]?$/i,
  /^-Dfml\.(?!.*mod)[\w.]+=(?:true|false|confirm|cancel|\d+)$/i,
];

/**
 * Of the JVM arguments in a stranger's file, those that only tune the game. Others run programs or
 * send the player's token elsewhere.
 */
export function keepTuningArgs(args: unknown): string[] {
  const texts = Array.isArray(args) ? args.map(String) : [];
  const { kept = [], dropped = [] } = Object.groupBy(texts, (arg) =>
    TUNING.some((form) => form.test(arg)) ? 'kept' : 'dropped',
  );
  if (dropped.length > 0) log.warn('Left out JVM arguments of a pack:', dropped.join(' '));
  return kept;
}
