import { tmpdir } from 'node:os';
import path from 'node:path';
import { platformInfo } from '../../base/platform-info.ts';
import { withUtf8 } from '../../base/utf8-locale.ts';
import { DATA_DIR, USER_DATA_DIR } from '../../core/paths.ts';
import { tryLoad } from '../../platform/win32/try-load.ts';

/** Windows allows 32767 characters in a command line. This leaves some of them for a wrapper. */
const MAX_LINE = 30_000;

const CLASSPATH_OPTIONS = ['-cp', '-classpath'];

const JAVA_OPTIONS = '_JAVA_OPTIONS';

export interface JavaCommand {
  executable: string;
  args: string[];
  env: NodeJS.ProcessEnv;
}

export interface CodePage {
  /** Undefined when letters would be lost. */
  toCodePage: (text: string) => Uint8Array | undefined;
  /** Returns the path itself where the drive keeps no short names. */
  shortPath: (path: string) => string;
}

/** The options of Java that say how it reaches the network. */
const PROXY_OPTION =
  /^-D(?:(?:https?|ftp)\.(?:proxy|nonProxyHosts)|socksProxy|java\.net\.|jdk\.http\.auth\.)/;

/**
 * Returns the environment without the options in `_JAVA_OPTIONS`: they would override those of the
 * command, such as the heap size. With `keepProxy`, the options for a proxy stay.
 */
export function withoutJavaOptions(
  env: NodeJS.ProcessEnv,
  { keepProxy = false }: { keepProxy?: boolean } = {},
): NodeJS.ProcessEnv {
  const options = env[JAVA_OPTIONS]?.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g);
  if (!options) return { ...env };
  const kept = options.filter(
    (option) => keepProxy && PROXY_OPTION.test(option.replace(/["']/g, '')),
  );
  return { ...env, [JAVA_OPTIONS]: kept.join(' ') };
}

/** The command in a form that Java understands on this system, to be run in `folder`. */
export async function commandForSystem(command: JavaCommand, folder: string): Promise<JavaCommand> {
  if (platformInfo.isLinux) return { ...command, env: withUtf8(command.env) };
  if (!platformInfo.isWindows) return command;
  const folders = [USER_DATA_DIR, DATA_DIR, tmpdir(), folder, path.dirname(command.executable)];
  const codePage = await tryLoad(import('../../platform/win32/code-page.ts'));
  return shortCommand(codePage ? readableCommand(command, folders, codePage) : command);
}

/**
 * Java reads its command line in the system's old code page, which lacks letters of many players'
 * names. Folders with such letters are called by their short names.
 */
export function readableCommand(
  { executable, args, env }: JavaCommand,
  folders: string[],
  { toCodePage, shortPath }: CodePage,
): JavaCommand {
  const texts = [executable, ...args];
  const names = [...new Set(folders)]
    .filter((folder) => !toCodePage(folder) && texts.some((text) => text.includes(folder)))
    // Inner folders come first: once an outer folder is renamed, their paths no longer match.
    .toSorted((a, b) => b.length - a.length)
    .map((folder) => [folder, shortPath(folder)] as const);
  const nameless = names.find(([, short]) => !toCodePage(short));
  if (nameless) {
    throw new Error(
      `Java can't read the name of the folder "${nameless[0]}", and its drive keeps no short names. Move the launcher's data to a folder with plain letters, such as C:\\Tarnwick.`,
    );
  }
  const rename = (text: string): string =>
    names.reduce((renamed, [folder, short]) => renamed.replaceAll(folder, () => short), text);
  return { executable: rename(executable), args: args.map(rename), env };
}

/**
 * Moves the class path into the variable `CLASSPATH` if the command line would be too long. Loaders
 * see no difference. An argument file isn't used instead, since Java 8 can't read one.
 */
export function shortCommand(command: JavaCommand): JavaCommand {
  const { executable, args, env } = command;
  const length = args.reduce((sum, arg) => sum + arg.length + 3, executable.length);
  const at = args.findIndex((arg) => CLASSPATH_OPTIONS.includes(arg));
  if (length <= MAX_LINE || at === -1) return command;
  return { executable, args: args.toSpliced(at, 2), env: { ...env, CLASSPATH: args[at + 1] } };
}
