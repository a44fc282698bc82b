import { spawn } from 'node:child_process';
import { ownProgramFile } from '../base/own-programs.ts';
import { platformInfo } from '../base/platform-info.ts';

const TITLE = 'Tarnwick';

/**
 * Tells the player why the program can't go on: in the terminal and, if nobody may see that, in a
 * message box. Does nothing if the player was told already.
 */
export function tellFailure(message: string): void {
  if (isFailureTold()) return;
  process.exitCode = 1;
  console.error(message);
  if (process.env.TARNWICK_HEADLESS === '1') return;
  // On Windows `isTTY` says nothing: a program has a console even if nobody can see it.
  if (process.stderr.isTTY && !platformInfo.isWindows) return;
  for (const [program, ...args] of messagePrograms(message)) {
    if (startAlone(program!, args)) return;
  }
}

/** Whether the player was told why the program can't go on, and no window has opened since. */
export function isFailureTold(): boolean {
  // Until the program ends, nothing else sets the exit code.
  return process.exitCode !== undefined;
}

/** Called when a window has opened: the program goes on, and may still end with exit code 0. */
export function forgetFailure(): void {
  process.exitCode = undefined;
}

/**
 * Starts a program that shows the message, but doesn't wait for it: the player can start the
 * launcher again only once this process has ended. Returns false if the program isn't installed.
 */
function startAlone(program: string, args: string[]): boolean {
  try {
    // `windowsHide` is left out: on Windows, it would hide the message.
    const child = spawn(program, args, { detached: true, stdio: 'ignore' });
    child.on('error', () => undefined);
    child.unref();
    return child.pid !== undefined;
  } catch {
    return false;
  }
}

/** Returns commands that show the message even if the browser that draws the windows is missing. */
function messagePrograms(message: string): string[][] {
  switch (platformInfo.platform) {
    case 'win32': {
      return [[process.execPath, ownProgramFile('message-process'), TITLE, message]];
    }
    case 'darwin': {
      const script =
        'on run argv\ndisplay alert (item 1 of argv) message (item 2 of argv)\nend run';
      return [['osascript', '-e', script, TITLE, message]];
    }
    case 'linux':
      if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return [];
      return [
        ['zenity', '--error', '--no-markup', `--title=${TITLE}`, `--text=${message}`],
        ['kdialog', '--title', TITLE, '--error', message],
        ['notify-send', TITLE, message],
      ];
  }
}
