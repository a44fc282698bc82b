import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { windowsFolder } from '../../main/base/windows-program.ts';
import { APP_ICON_FILE } from '../../main/core/paths.ts';
import { icoFromPng } from '../../main/core/windows/shortcut-icon.ts';

/** Starts the version that the file "current" names; updates leave it as it is. */
const SHELL_STARTER = `#!/bin/sh
file=$(readlink -f "$0" 2>/dev/null || echo "$0")
folder=$(cd "$(dirname "$file")" && pwd)
program=$folder/versions/$(cat "$folder/current")
exec "$program/runtime/node" --disable-warning=ExperimentalWarning "$program/main/entry.js" "$@"
`;

/** Comes with every Windows since 8. */
const COMPILER = String.raw`Microsoft.NET\Framework64\v4.0.30319\csc.exe`;

/** Writes the program that players start. */
export function writeStarter(folder: string): void {
  if (process.platform === 'win32') {
    compileStarter(path.join(folder, 'tarnwick.exe'), path.join(windowsFolder(), COMPILER));
  } else {
    writeFileSync(path.join(folder, 'tarnwick'), SHELL_STARTER, { mode: 0o755 });
  }
}

/** A program without a console, of a few kilobytes. */
export function compileStarter(target: string, compiler: string): void {
  const folder = mkdtempSync(path.join(tmpdir(), 'tarnwick-starter-'));
  const icon = path.join(folder, 'icon.ico');
  try {
    writeFileSync(icon, icoFromPng(readFileSync(APP_ICON_FILE)));
    const source = path.join(import.meta.dirname, 'starter.cs');
    const options = ['-nologo', '-target:winexe', `-win32icon:${icon}`, `-out:${target}`];
    execFileSync(compiler, [...options, source], { stdio: ['ignore', 'inherit', 'inherit'] });
  } finally {
    rmSync(folder, { recursive: true });
  }
}
