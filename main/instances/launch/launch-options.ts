import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { AppSettings, DefaultLaunchOptions } from '../../../bridge/records/settings.ts';

const TEXT_OPTIONS = ['envVars', 'preLaunchCommand', 'wrapperCommand', 'postExitCommand'] as const;

/** Returns the instance's own options. Missing or empty ones are taken from the settings. */
export function effectiveLaunchOptions(
  instance: InstanceRecord,
  { defaultOptions }: Pick<AppSettings, 'defaultOptions'>,
): DefaultLaunchOptions {
  const options: DefaultLaunchOptions = {};
  const jvmArgs = filledTexts(instance.jvmArgs);
  // Default options count as empty if none is usable, as when they only set the heap size.
  const defaultArgs = usableJvmArgs(filledTexts(defaultOptions.jvmArgs));
  if (jvmArgs.length > 0) options.jvmArgs = jvmArgs;
  else if (defaultArgs.length > 0) options.jvmArgs = defaultArgs;
  for (const name of TEXT_OPTIONS) {
    const value = [instance[name], defaultOptions[name]].find(isFilledText);
    if (value !== undefined) options[name] = value;
  }
  return options;
}

/** Used when neither the player nor the version names any options for the JVM. */
export const DEFAULT_G1_JVM_ARGS: readonly string[] = [
  '-XX:+UnlockExperimentalVMOptions',
  '-XX:+UseG1GC',
  '-XX:G1NewSizePercent=20',
  '-XX:G1ReservePercent=20',
  '-XX:MaxGCPauseMillis=50',
  '-XX:G1HeapRegionSize=16M',
];

/** Heap sizes have a setting of their own, and "-jar" belongs to commands that start a server. */
const UNWANTED_OPTION = /^-(?:Xms|Xmx|XX:MinHeapSize=|XX:MaxHeapSize=|jar$)/i;

/** Java's options whose value can be the next argument. */
const TAKE_NEXT = (
  '-cp -classpath --class-path -p --module-path --upgrade-module-path --patch-module --add-modules ' +
  '--limit-modules --add-exports --add-opens --add-reads --enable-native-access'
).split(' ');

/**
 * Returns the options that suit the game. Players paste whole commands, such as "java -Xmx 4G -jar
 * server.jar nogui": Java would take the first word that is no option for the program to start.
 */
export function usableJvmArgs(args: readonly string[]): string[] {
  return args.filter((arg, index) =>
    /^[-@]/.test(arg) ? !UNWANTED_OPTION.test(arg) : TAKE_NEXT.includes(args[index - 1] ?? ''),
  );
}

/** The options that switch on a garbage collector. Some collectors have two. */
const COLLECTORS: ReadonlyMap<string, string> = new Map([
  ['-XX:+UseSerialGC', 'serial'],
  ['-XX:+UseParallelGC', 'parallel'],
  ['-XX:+UseParallelOldGC', 'parallel'],
  ['-XX:+UseConcMarkSweepGC', 'mark-sweep'],
  ['-XX:+UseParNewGC', 'mark-sweep'],
  ['-XX:+UseG1GC', 'g1'],
  ['-XX:+UseZGC', 'z'],
  ['-XX:+UseShenandoahGC', 'shenandoah'],
  ['-XX:+UseEpsilonGC', 'epsilon'],
]);

/** Removes the options of all garbage collectors but the last: Java doesn't start with two. */
export function keepLastCollector(args: readonly string[]): string[] {
  const isOn = (arg: string, at: number): boolean =>
    COLLECTORS.has(arg) && !args.includes(arg.replace('+', '-'), at);
  const last = args.findLast(isOn);
  if (last === undefined) return [...args];
  return args.filter((arg) => !COLLECTORS.has(arg) || COLLECTORS.get(arg) === COLLECTORS.get(last));
}

/** Variables from lines of the form "KEY=value"; lines that begin with "#" are notes. */
export function parseEnvVars(text: string): Record<string, string> {
  const variables: [string, string][] = [];
  for (const line of text.split(/\r?\n/)) {
    const equals = line.indexOf('=');
    const name = line.slice(0, Math.max(equals, 0)).trim();
    if (name !== '' && !name.startsWith('#')) variables.push([name, line.slice(equals + 1)]);
  }
  return Object.fromEntries(variables);
}

function filledTexts(values: unknown): string[] {
  if (!Array.isArray(values)) return [];
  return values.filter(isFilledText).map((value) => value.trim());
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
