import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { APP_ICON_FILE } from '../../main/core/paths.ts';
import { icoFromPng } from '../../main/core/windows/shortcut-icon.ts';
import { compileCSharp } from '../csharp/compile.ts';

/**
 * Starts the version that the file "current" names; updates leave it as it is. As long as there is a
 * file "previous", a new version has shown no window yet: when it fails, the one before comes back.
 */
const SHELL_STARTER = `#!/bin/sh
file=$(readlink -f "$0" 2>/dev/null || echo "$0")
folder=$(cd "$(dirname "$file")" && pwd)
start() {
  program=$folder/versions/$(cat "$folder/current")
  exec "$program/runtime/node" --disable-warning=ExperimentalWarning "$program/dist/main/entry.js" "$@"
}
if [ -f "$folder/previous" ]; then
  (start "$@")
  status=$?
  if [ $status = 0 ] || [ ! -f "$folder/previous" ]; then exit $status; fi
  mv -f "$folder/previous" "$folder/current"
fi
start "$@"
`;

/** Writes the program that players start. */
export function writeStarter(folder: string): void {
  if (process.platform !== 'win32') {
    writeFileSync(path.join(folder, 'tarnwick'), SHELL_STARTER, { mode: 0o755 });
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
