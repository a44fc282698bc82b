import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';

// The freedesktop form: https://specifications.freedesktop.org/desktop-entry-spec/latest/

/** The desktop entry's file name. Notices and X11 windows refer to the entry by this name. */
export const ENTRY_NAME = 'tarnwick';

export interface ProgramEntry {
  /** The folder for the data of all the user's programs. Their entries are in "applications" below it. */
  dataHome: string;
  /** The command that starts the program: a file and its arguments. */
  command: string[];
  iconFile: string;
  /** The browser that draws the windows. */
  browser: string;
}

/**
 * Writes the program's desktop entry if it has changed. The entry tells the desktop the name and
 * icon of the windows, and how to start the program when the player has pinned it. Because of
 * `TryExec`, desktops ignore the entry once the program is deleted.
 */
export function keepProgramEntry({ dataHome, command, iconFile, browser }: ProgramEntry): void {
  const file = path.join(dataHome, 'applications', `${ENTRY_NAME}.desktop`);
  const text = desktopEntry({
    Exec: execLine(command),
    TryExec: escapeValue(command[0]!),
    Icon: escapeValue(iconFile),
    Categories: 'Game;',
    StartupWMClass: waylandId(browser),
  });
  if (readText(file) === text) return;
  mkdirSync(path.dirname(file), { recursive: true });
  writeTextAtomic(file, text);
}

export function desktopEntry(fields: Record<string, string>): string {
  const lines = Object.entries(fields).map(([key, value]) => `${key}=${value}`);
  return ['[Desktop Entry]', 'Type=Application', 'Name=Tarnwick', ...lines, ''].join('\n');
}

/** Starts programs whose path has a "%": GNOME itself would look for a path with "%%" instead. */
const RUNNER = 'env';

export function execLine(command: string[]): string {
  const parts = command[0]!.includes('%') ? [RUNNER, ...command] : command;
  return parts.map(quoteExec).join(' ');
}

/** Returns the command in the text of a desktop entry; undefined if it has none. */
export function parseExecLine(entry: string): string[] | undefined {
  const line = /^Exec=(.*)$/m.exec(entry)?.[1];
  const value = line?.replaceAll('\\\\', '\\');
  const parts = value?.match(/"(?:[^"\\]|\\.)*"/g)?.map(unquoteExec);
  return parts?.[0] === RUNNER ? parts.slice(1) : parts;
}

/**
 * Returns the name that the browser gives its windows on Wayland. It contains the host and path of
 * the address that the first window opens with: "__" stands for the path "/".
 */
function waylandId(browser: string): string {
  const brand = /edge/i.test(path.basename(browser)) ? 'msedge' : 'chrome';
  return `${brand}-${new URL(PAGE_ORIGIN).hostname}__-Default`;
}

function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    // There is no entry yet.
    return undefined;
  }
}

// Escapes the argument twice: first for its quotation marks, then as a value of the desktop entry.
function quoteExec(arg: string): string {
  const quoted = arg.replaceAll(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${escapeValue(quoted)}"`;
}

function unquoteExec(quoted: string): string {
  const escaped = quoted.slice(1, -1).replaceAll('%%', '%');
  return escaped.replaceAll(/\\(["`$\\])/g, '$1');
}

function escapeValue(text: string): string {
  return text.replaceAll('\\', '\\\\');
}
