import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { PAGE_ORIGIN } from '../../../bridge/scheme-address.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';

// The freedesktop form: https://specifications.freedesktop.org/desktop-entry-spec/latest/

/** Also the name by which X11 knows the windows, and by which notices refer to the program. */
export const ENTRY_NAME = 'tarnwick';

export interface ProgramEntry {
  /** The folder for the data of all the user's programs. Their entries are in "applications" below it. */
  dataHome: string;
  /** Starts the program. */
  command: string[];
  iconFile: string;
  /** The browser that draws the windows. */
  browser: string;
}

/**
 * Tells the desktop which name and icon the windows have, and how they are started once they were
 * pinned. Written only when something has changed. Desktops pass over the entry of a program that is
 * gone, because of its `TryExec`.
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

/** Starts a program with a "%" in its path: GNOME itself would look for one with the "%" doubled. */
const RUNNER = 'env';

export function execLine(command: string[]): string {
  const parts = command[0]!.includes('%') ? [RUNNER, ...command] : command;
  return parts.map(quoteExec).join(' ');
}

/** The command of an entry's text. */
export function parseExecLine(entry: string): string[] | undefined {
  const line = /^Exec=(.*)$/m.exec(entry)?.[1];
  const value = line?.replaceAll('\\\\', '\\');
  const parts = value?.match(/"(?:[^"\\]|\\.)*"/g)?.map(unquoteExec);
  return parts?.[0] === RUNNER ? parts.slice(1) : parts;
}

/** On Wayland the browser names its windows after the address that the first one opened with. */
function waylandId(browser: string): string {
  const brand = /edge/i.test(path.basename(browser)) ? 'msedge' : 'chrome';
  return `${brand}-${new URL(PAGE_ORIGIN).hostname}__-Default`;
}

function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    // The first start of this user.
    return undefined;
  }
}

// Two rules apply at once: those of a quoted argument and, around them, those of a value.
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
