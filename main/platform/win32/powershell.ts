import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { promisify } from 'node:util';
import { windowsProgram } from '../../base/windows-program.ts';

/** Holds the input of a script, so that no value ever becomes part of it. */
const INPUT = 'TARNWICK_INPUT';

/** Base64 carries names in any script through consoles of any code page, and is never wrapped. */
const PRELUDE = `
$ErrorActionPreference = 'Stop'
$in = $env:${INPUT} | ConvertFrom-Json
function Answer([string[]] $lines) {
  $bytes = [System.Text.Encoding]::UTF8.GetBytes($lines -join [string][char]10)
  [Console]::Out.Write([Convert]::ToBase64String($bytes))
}
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
`;

/** Runs a script, which finds the input in "$in", and answers the lines that it gave to "Answer". */
export async function runPowerShell(script: string, input: object): Promise<string[]> {
  const running = promisify(execFile)(POWERSHELL, argumentsFor(script), optionsFor(input));
  // It would wait for the end of its input before it ends itself.
  running.child.stdin?.end();
  return decodeAnswer((await running).stdout);
}

/** The same for a script that stays, and talks over its standard input and output. */
export function startPowerShell(script: string, input: object): ChildProcess {
  return spawn(POWERSHELL, argumentsFor(script), {
    ...optionsFor(input),
    stdio: ['pipe', 'pipe', 'ignore'],
  });
}

export function decodeAnswer(output: string): string[] {
  const text = Buffer.from(output.trim(), 'base64').toString();
  return text.split('\n').filter((line) => line !== '');
}

const POWERSHELL = windowsProgram(String.raw`WindowsPowerShell\v1.0\powershell.exe`);

function optionsFor(input: object): { env: NodeJS.ProcessEnv; windowsHide: true } {
  return { env: { ...process.env, [INPUT]: JSON.stringify(input) }, windowsHide: true };
}

function argumentsFor(script: string): string[] {
  const encoded = Buffer.from(PRELUDE + script, 'utf16le').toString('base64');
  return [
    '-NoLogo',
    '-NoProfile',
    '-STA',
    // Else PowerShell itself reads what is meant for the script.
    '-InputFormat',
    'None',
    '-ExecutionPolicy',
    'Bypass',
    '-EncodedCommand',
    encoded,
  ];
}
