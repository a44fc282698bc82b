import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { APP_ICON_FILE } from '../../main/core/paths.ts';
import { icoFromPng } from '../../main/core/windows/shortcut-icon.ts';
import { compileCSharp } from '../csharp/compile.ts';

const NEEDED_ON_MACOS =
  'Tarnwick needs macOS 13.5 or newer, and the archive for this kind of Mac: darwin-arm64 for Apple ' +
  'processors, darwin-x64 for Intel processors. If both are right, move the tarnwick-launcher folder ' +
  'out of Downloads into your home folder, and start it there.';

const CAN_RUN = `"$folder/versions/$(cat "$folder/current")/runtime/node" --version >/dev/null 2>&1`;

/**
 * macOS marks all that a browser has downloaded. Even when the player has allowed the starter,
 * macOS would block each marked program and add-on that it starts. So the starter unmarks them.
 *
 * If the runtime can't be run or read, only the starter can tell the player. While a version
 * is on trial, the starter shows no message: the old version starts instead.
 */
const ON_MACOS = `
if xattr -p com.apple.quarantine "$folder/current" >/dev/null 2>&1; then
  xattr -dr com.apple.quarantine "$folder"
fi
if [ ! -f "$folder/previous" ] && ! ${CAN_RUN}; then
  osascript -e 'display alert "Tarnwick" message "${NEEDED_ON_MACOS}"' >/dev/null
  exit 1
fi
`;

/** Without a display or a working runtime, the starter stays in the terminal to show the error. */
const MAY_LEAVE_ON_LINUX = ` && [ "$DISPLAY$WAYLAND_DISPLAY" ] && ${CAN_RUN}`;

/**
 * Once the program has left the terminal, it can say nothing there. After "stty tostop", a terminal
 * would stop a starter that prints in the background, and with it the program that it has just
 * started: "trap" prevents that.
 */
const NAME_LOG_ON_LINUX = `
  trap '' TTOU
  home=\${TARNWICK_HOME:-\${XDG_DATA_HOME:-$HOME/.local/share}/tarnwick}
  echo "If no window opens, this file tells why: $home/logs/tarnwick_logs.txt"`;

/**
 * Starts the version that the file "current" names; no update replaces this starter. While there is
 * a file "previous", the version in "current" is on trial: if that version fails, the starter goes
 * back to the version in "previous". In a read-only folder, each start repeats the trial.
 *
 * If the program has installed another version before it failed, the starter doesn't go back.
 *
 * File managers open the starter in a terminal. Closing that would end the launcher and the game.
 * So the starter first runs itself again outside the terminal: with "setsid", or with "set -m" on
 * macOS, which lacks "setsid". "trap" protects the new run if the terminal closes too early.
 */
const shellStarter = (platform: NodeJS.Platform): string => `#!/bin/sh
file=$(readlink -f "$0" 2>/dev/null || echo "$0")
folder=$(cd "$(dirname "$file")" && pwd)
if [ -t 1 ]${platform === 'darwin' ? '' : MAY_LEAVE_ON_LINUX}; then
  trap '' HUP
  setsid=$(command -v setsid) || set -m
  $setsid sh "$file" "$@" </dev/null >/dev/null 2>&1 &${platform === 'darwin' ? '' : NAME_LOG_ON_LINUX}
  exit
fi${platform === 'darwin' ? ON_MACOS : ''}
version=$(cat "$folder/current")
start() {
  program=$folder/versions/$version
  exec "$program/runtime/node" --disable-warning=ExperimentalWarning "$program/dist/main/entry.js" "$@"
}
if [ -f "$folder/previous" ]; then
  (start "$@")
  status=$?
  if [ $status = 0 ] || [ ! -f "$folder/previous" ] || [ "$(cat "$folder/current")" != "$version" ]; then
    exit $status
  fi
  version=$(cat "$folder/previous")
  mv -f "$folder/previous" "$folder/current"
fi
start "$@"
`;

export function writeStarter(folder: string, platform = process.platform): void {
  if (platform !== 'win32') {
    writeFileSync(path.join(folder, 'tarnwick'), shellStarter(platform), { mode: 0o755 });
    return;
  }
  const temporary = mkdtempSync(path.join(tmpdir(), 'tarnwick-starter-'));
  const icon = path.join(temporary, 'icon.ico');
  try {
    writeFileSync(icon, icoFromPng(readFileSync(APP_ICON_FILE)));
    compileCSharp('starter.cs', path.join(folder, 'tarnwick.exe'), { icon });
  } finally {
    rmSync(temporary, { recursive: true });
  }
}
