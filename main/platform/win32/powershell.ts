import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { promisify } from 'node:util';

/** Holds the input of a script, so that no value ever becomes part of it. */
const INPUT = 'TARNWICK_INPUT';

const PRELUDE = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$in = $env:${INPUT} | ConvertFrom-Json
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
`;

/** Runs a script, which finds the input in "$in", and answers what it printed. */
export async function runPowerShell(script: string, input: object): Promise<string> {
  const { stdout } = await promisify(execFile)('powershell.exe', argumentsFor(script), {
    env: { ...process.env, [INPUT]: JSON.stringify(input) },
    windowsHide: true,
  });
  return stdout;
}

/** The same for a script that stays. */
export function startPowerShell(script: string, input: object): ChildProcess {
  return spawn('powershell.exe', argumentsFor(script), {
    env: { ...process.env, [INPUT]: JSON.stringify(input) },
    windowsHide: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
}

function argumentsFor(script: string): string[] {
  const encoded = Buffer.from(PRELUDE + script, 'utf16le').toString('base64');
  return ['-NoProfile', '-STA', '-ExecutionPolicy', 'Bypass', '-EncodedCommand', encoded];
}
