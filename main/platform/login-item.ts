import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { removeFileSync } from '../base/files/held-files.ts';
import { unescapeMarkup } from '../base/markup.ts';
import type { PlatformName } from '../base/platform-info.ts';
import { windowsProgram } from '../base/windows-program.ts';
import { propertyList } from './darwin/property-list.ts';
import { desktopEntry, execLine, parseExecLine } from './linux/desktop-entry.ts';

export interface LoginItem {
  openAtLogin: boolean;
  args: string[];
}

/** What the system starts when the user logs in: commands, each under its own name. */
export interface LoginItems {
  /** The stored command, as a list of a file and its arguments. */
  read(name: string): string[] | undefined;
  write(name: string, command: string[]): void;
  remove(name: string): void;
}

export function systemLoginItems(platform: PlatformName, env: NodeJS.ProcessEnv): LoginItems {
  switch (platform) {
    case 'win32':
      return new RegistryLoginItems();
    case 'darwin':
      return new FileLoginItems(path.join(homedir(), 'Library', 'LaunchAgents'), LAUNCH_AGENT);
    case 'linux': {
      const config = env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
      return new FileLoginItems(path.join(config, 'autostart'), DESKTOP_ENTRY);
    }
  }
}

interface FileFormat {
  extension: string;
  format(name: string, command: string[]): string;
  parse(text: string): string[] | undefined;
}

export class FileLoginItems implements LoginItems {
  readonly #folder: string;
  readonly #format: FileFormat;

  constructor(folder: string, format: FileFormat) {
    this.#folder = folder;
    this.#format = format;
  }

  read(name: string): string[] | undefined {
    try {
      return this.#format.parse(readFileSync(this.#file(name), 'utf8'));
    } catch {
      // There is no such login item.
      return undefined;
    }
  }

  write(name: string, command: string[]): void {
    mkdirSync(this.#folder, { recursive: true });
    writeFileSync(this.#file(name), this.#format.format(name, command));
  }

  remove(name: string): void {
    removeFileSync(this.#file(name));
  }

  #file(name: string): string {
    return path.join(this.#folder, name + this.#format.extension);
  }
}

export const DESKTOP_ENTRY: FileFormat = {
  extension: '.desktop',
  format: (_name, command) =>
    desktopEntry({ Exec: execLine(command), 'X-GNOME-Autostart-enabled': 'true' }),
  // Desktops switch an entry off in one of these ways.
  parse: (text) =>
    /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(text)
      ? undefined
      : parseExecLine(text),
};

/** Without `ProcessType` and `AbandonProcessGroup`, games would run slower, and end with the launcher. */
export const LAUNCH_AGENT: FileFormat = {
  extension: '.plist',
  format: (name, command) =>
    propertyList({
      Label: name,
      RunAtLoad: true,
      ProcessType: 'Interactive',
      AbandonProcessGroup: true,
      ProgramArguments: command,
    }),
  parse: (text) => {
    const list = /<array>([\s\S]*)<\/array>/.exec(text)?.[1] ?? '';
    return [...list.matchAll(/<string>([\s\S]*?)<\/string>/g)].map(([, arg]) =>
      unescapeMarkup(arg!),
    );
  },
};

const RUN_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`;

class RegistryLoginItems implements LoginItems {
  read(name: string): string[] | undefined {
    const line = reg('query', RUN_KEY, '/v', name)?.match(/REG_SZ\s+(.*)/)?.[1];
    return line?.match(/"[^"]*"/g)?.map((arg) => arg.slice(1, -1));
  }

  write(name: string, command: string[]): void {
    // No path or argument of this program can hold a quotation mark on Windows.
    const line = command.map((arg) => `"${arg}"`).join(' ');
    const done = reg('add', RUN_KEY, '/v', name, '/t', 'REG_SZ', '/d', line, '/f');
    if (done === undefined) throw new Error('The registry refused the login item');
  }

  remove(name: string): void {
    reg('delete', RUN_KEY, '/v', name, '/f');
  }
}

/** Undefined when the entry doesn't exist or the change is refused. */
function reg(...args: string[]): string | undefined {
  try {
    return execFileSync(windowsProgram('reg.exe'), args, {
      encoding: 'utf8',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  } catch {
    return undefined;
  }
}
