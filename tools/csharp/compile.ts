import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { windowsFolder } from '../../main/base/windows-program.ts';

/** Comes with every Windows since 8. */
const COMPILER = path.win32.join(
  windowsFolder(),
  String.raw`Microsoft.NET\Framework64\v4.0.30319\csc.exe`,
);

export function hasCSharpCompiler(): boolean {
  return existsSync(COMPILER);
}

/** Makes a program for Windows, of a few kilobytes and without a console. */
export function compileCSharp(
  source: string,
  target: string,
  options: { icon?: string; compiler?: string } = {},
): void {
  const { icon, compiler = COMPILER } = options;
  execFileSync(
    compiler,
    [
      '-nologo',
      '-target:winexe',
      `-out:${target}`,
      ...(icon ? [`-win32icon:${icon}`] : []),
      path.join(import.meta.dirname, source),
      path.join(import.meta.dirname, 'own-arguments.cs'),
    ],
    { stdio: ['ignore', 'inherit', 'inherit'] },
  );
}
