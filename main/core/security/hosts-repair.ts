import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { HostsRepairResult } from '../../../bridge/records/security.ts';
import { signedExitCode } from '../../base/exit-code.ts';
import { createLogger } from '../../base/log.ts';
import { windowsFolder } from '../../base/windows-program.ts';
import { scanHostsFile } from './hosts-file.ts';

const log = createLogger('Security');

/** The user has said no when Windows asked for an administrator's rights. */
const DECLINED = 1223;
/** The user has this long to answer when Windows asks. */
const PATIENCE_MS = 300_000;

const POWERSHELL = String.raw`WindowsPowerShell\v1.0\powershell.exe`;

export interface RepairTools {
  scan: typeof scanHostsFile;
  /** Returns the exit code; -1 when there is none. */
  run: (args: string[]) => Promise<number>;
  now: () => Date;
}

/** Comments out the lines that block the launcher's hosts, with an administrator's rights. */
export async function repairHostsFile({
  scan = scanHostsFile,
  run = runPowerShell,
  now = () => new Date(),
}: Partial<RepairTools> = {}): Promise<HostsRepairResult> {
  const { supported, path: file, entries } = scan();
  if (!supported) return { ok: false, reason: 'unsupported' };
  if (entries.length === 0) return { ok: false, reason: 'nothing-to-do' };

  const stamp = timeStamp(now());
  const targets = [...new Set(entries.map(({ hostname }) => hostname))].filter(isPlainHost);
  const script = encodeScript(buildHostsRepairScript(targets, stamp));
  const code = await run(argumentsFor(encodeScript(buildElevationWrapper(script))));
  if (code === DECLINED) {
    log.info('Hosts repair declined at the elevation prompt');
    return { ok: false, reason: 'cancelled' };
  }
  if (code !== 0) {
    log.error(`Hosts repair failed with exit code ${code}`);
    return { ok: false, reason: 'write-failed' };
  }
  const left = scan().entries;
  if (left.length > 0) {
    log.error(
      'Hosts repair ran but entries remain:',
      left.map(({ raw }) => raw),
    );
    return { ok: false, reason: 'verify-failed' };
  }
  const commented = new Set(entries.map(({ line }) => line)).size;
  log.info(`Hosts repair commented out ${commented} line(s)`);
  return { ok: true, backupPath: `${file}.backup-${stamp}`, commented };
}

/**
 * Returns a script that needs an administrator's rights. It treats each byte of the hosts file as
 * one character, so that comments in any language stay as they are.
 */
export function buildHostsRepairScript(targets: readonly string[], stamp: string): string {
  // The names become part of the script: anything but a plain host name could run as code.
  const names = targets.filter(isPlainHost).map((name) => `'${name}'`);
  return `
$ErrorActionPreference = 'Stop'
try {
  $file = "$env:WINDIR\\System32\\drivers\\etc\\hosts"
  if (-not (Test-Path -LiteralPath $file)) { $file = "$env:WINDIR\\Sysnative\\drivers\\etc\\hosts" }
  Copy-Item -LiteralPath $file -Destination "$file.backup-${stamp}" -Force
  $targets = @(${names.join(', ')})
  $bytes = [Text.Encoding]::GetEncoding(28591)
  $lines = @(foreach ($line in [IO.File]::ReadAllLines($file, $bytes)) {
    $words = @($line.Split('#')[0].Trim() -split '\\s+')
    $names = @($words | Select-Object -Skip 1 | ForEach-Object { $_.ToLowerInvariant().TrimEnd('.') })
    if (@($names | Where-Object { $targets -contains $_ }).Count -gt 0) { "# $line" } else { $line }
  })
  $item = Get-Item -LiteralPath $file -Force
  $isReadOnly = $item.IsReadOnly
  if ($isReadOnly) { $item.IsReadOnly = $false }
  try { [IO.File]::WriteAllLines($file, [string[]]$lines, $bytes) }
  finally { if ($isReadOnly) { $item.IsReadOnly = $true } }
  & "$env:WINDIR\\System32\\ipconfig.exe" /flushdns | Out-Null
  exit 0
} catch { exit 2 }
`;
}

/** Returns a script that runs `encodedScript` as administrator and ends with the same exit code. */
function buildElevationWrapper(encodedScript: string): string {
  const args = argumentsFor(encodedScript).map((arg) => `'${arg}'`);
  return `
$ErrorActionPreference = 'Stop'
try {
  $process = Start-Process "$env:WINDIR\\System32\\${POWERSHELL}" -ArgumentList ${args.join(', ')} -Verb RunAs -WindowStyle Hidden -PassThru -Wait
} catch { exit ${DECLINED} }
exit $process.ExitCode
`;
}

function isPlainHost(name: string): boolean {
  return /^[a-z\d.-]+$/.test(name);
}

function argumentsFor(encodedScript: string): string[] {
  return ['-NoProfile', '-NonInteractive', '-EncodedCommand', encodedScript];
}

function encodeScript(script: string): string {
  return Buffer.from(script, 'utf16le').toString('base64');
}

function runPowerShell(args: string[]): Promise<number> {
  const places = ['System32', 'Sysnative'].map((name) =>
    path.join(windowsFolder(), name, POWERSHELL),
  );
  const file = places.find((place) => existsSync(place)) ?? places[0]!;
  return new Promise((resolve) => {
    execFile(file, args, { windowsHide: true, timeout: PATIENCE_MS }, (error) => {
      const code = error?.code ?? 0;
      const isKnown = typeof code === 'number' && !error?.killed;
      resolve(signedExitCode(isKnown ? code : null) ?? -1);
    });
  });
}

/** As in 20260131-235959, by the user's clock. */
function timeStamp(now: Date): string {
  const two = (part: number): string => String(part).padStart(2, '0');
  const day = [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate())];
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(two);
  return `${day.join('')}-${time.join('')}`;
}
