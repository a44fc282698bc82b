import { tokenizeJvmArgs } from '../../../bridge/jvm-args.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instance/Import');

/** MiB; a number without a unit is in bytes. */
const UNITS: Record<string, number> = { g: 1024, m: 1, k: 1 / 1024, '': 1 / 1024 ** 2 };

/** Reads another launcher's JVM arguments. The memory limit among them becomes `memoryMax`. */
export function parseJvmArgs(text = ''): Pick<InstanceRecord, 'memoryMax' | 'jvmArgs'> {
  let memoryMax: number | undefined;
  const jvmArgs = tokenizeJvmArgs(text).filter((argument) => {
    const [, size, unit = ''] = /^-Xmx(\d+)([gmkGMK]?)$/.exec(argument) ?? [];
    if (size) memoryMax = Math.round(Number(size) * UNITS[unit.toLowerCase()]!);
    return !size && !argument.startsWith('-Xms');
  });
  return { ...(memoryMax && { memoryMax }), ...(jvmArgs.length > 0 && { jvmArgs }) };
}

/** Endings of options that accept only numbers. Others could take "1" for a command or a file. */
const AMOUNT =
  'Activity|AVX|Bytes|Count|Delay|Factor|Interval|Level|Limit|Millis|PerMB|Percent|Percentage|Policy|' +
  'Ratio|Size|SSE|Style|Target|Threads|Threshold|Tolerance';

/** Allowed are switches, numbers and garbage collector modes, but no files, commands or classes. */
const TUNING = [
  // "Print" switches are refused: some make Java load a library, which a pack could bring along.
  /^-XX:[+-](?!\w*(?:File|Print))\w+$/,
  new RegExp(`^-XX:\\w+(?:${AMOUNT})=\\d+[kmgt]?$`, 'i'),
  /^-XX:Shenandoah\w+=\w+$/,
  /^-X(?:ss|mn)\d+[kmg]?$/i,
  /^-Dfml\.(?!.*mod)[\w.]+=(?:true|false|confirm|cancel|\d+)$/i,
];

/**
 * Keeps only JVM arguments that tune the game. Others in a stranger's file could run programs or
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
