import { tmpdir } from 'node:os';
import path from 'node:path';
import { platformInfo } from '../../base/platform-info.ts';
import { withUtf8 } from '../../base/utf8-locale.ts';
import { DATA_DIR, USER_DATA_DIR } from '../../core/paths.ts';
import { tryLoad } from '../../platform/win32/try-load.ts';
import { InstallError } from '../downloads/install-failure.ts';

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
  const codePage = await loadCodePage();
  const folders = [USER_DATA_DIR, DATA_DIR, tmpdir(), folder];
  return shortCommand(codePage ? readableCommand(command, folders, codePage) : command);
}

/** Fails if a Java in this folder couldn't start. */
export async function assertJavaStartsIn(folder: string): Promise<void> {
  if (!platformInfo.isWindows) return;
  const codePage = await loadCodePage();
  if (codePage && !codePage.toCodePage(folder)) throw unreadable(folder);
}

/**
 * Java reads its command line in the system's old code page, which lacks letters of many players'
 * names. Folders with such letters are called by their short names. That doesn't help if Java itself
 * lies there: it looks up the true names of its own libraries, and then can't load them.
 */
export function readableCommand(
  { executable, args, env }: JavaCommand,
  folders: string[],
  { toCodePage, shortPath }: CodePage,
): JavaCommand {
  const home = path.dirname(executable);
  if (!toCodePage(home)) throw unreadable(home);
  const names = [...new Set(folders)]
    .filter((folder) => !toCodePage(folder) && args.some((arg) => arg.includes(folder)))
    // Inner folders come first: once an outer folder is renamed, their paths no longer match.
    .toSorted((a, b) => b.length - a.length)
    .map((folder) => [folder, shortPath(folder)] as const);
  const nameless = names.find(([, short]) => !toCodePage(short));
  if (nameless) throw unreadable(nameless[0]);
  const rename = (text: string): string =>
    names.reduce((renamed, [folder, short]) => renamed.replaceAll(folder, () => short), text);
  return { executable, args: args.map(rename), env };
}

function loadCodePage(): Promise<CodePage | undefined> {
  return tryLoad(import('../../platform/win32/code-page.ts'));
}

function unreadable(folder: string): InstallError {
  return new InstallError(
    `Java can't read the name of the folder "${folder}". Move the launcher's data to a folder with ` +
      'only basic letters, such as C:\\Tarnwick, in the settings under "Storage".',
    { reason: 'folder_unreadable', retryable: false, detail: folder },
  );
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
