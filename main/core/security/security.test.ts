/*
 * Checks the hosts file scan, its repair and the search for malware traces without touching the
 * machine's own files. Hosts lines go straight to the parser, the scan gets a temporary folder in
 * place of the Windows folder, and the repair gets a fake scan, runner and clock. Malware traces
 * are laid as files in the same temporary folder, which serves as the home and as the Windows
 * folder.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { HostsScanResult } from '../../../bridge/records/security.ts';
import type { PlatformName } from '../../base/platform-info.ts';
import { replaceEndpoints } from '../endpoints.ts';
import { parseHosts, scanHostsFile } from './hosts-file.ts';
import { buildHostsRepairScript, repairHostsFile } from './hosts-repair.ts';
import { detectInfectionMarkers } from './threats.ts';

// The launcher reads its hosts from here only once, at the first look at a hosts file.
const releases = 'https://github.com/owner/project/releases';
// This must run before the first `parseHosts`, and that call comes early: `blocked` below is made
// while the module loads, before any test runs.
replaceEndpoints({
  // Also with a service on this machine, the usual line for localhost is harmless.
  SERVERS_API_URL: 'http://localhost:1234',
  UPDATER_MANIFEST_BASE_URL: `${releases}/download`,
  UPDATER_RELEASES_URL: releases,
  WEBSITE_DOWNLOADS_URL: `${releases}/latest`,
});

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'security-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function write(name: string, content = ''): string {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

// A name matches a domain as a whole or after a dot: `notmojang.com` lacks the dot, and
// `mojang.com.evil.example` ends in another domain. `telemetry.live.com` is harmless because the
// list has `login.live.com`, not `live.com`. Case and a final dot don't matter, and a line without
// an address in front gives no entries.
test.each([
  ['0.0.0.0 sessionserver.mojang.com', ['sessionserver.mojang.com']],
  ['  ::1\tAPI.Modrinth.com. modrinth.com # mine', ['api.modrinth.com', 'modrinth.com']],
  ['127.0.0.1 localhost', []],
  ['127.0.0.1 notmojang.com mojang.com.evil.example', []],
  ['# 0.0.0.0 mojang.com', []],
  ['modrinth.com mojang.com', []],
  ['0.0.0.0', []],
  ['0.0.0.0 www.google-analytics.com google-analytics.com', []],
  ['0.0.0.0 cloudflare-dns.com dns.google', []],
  ['0.0.0.0 telemetry.live.com login.live.com', ['login.live.com']],
  ['140.82.121.4 github.com', []],
])('the hosts line "%s" blocks %j', (line, hostnames) => {
  // The comment in front puts the tested line at number 2, and the CRLF endings show that `raw`
  // comes without the carriage return.
  const entries = parseHosts(`# hosts\r\n${line}\r\n`);
  expect(entries.map(({ hostname }) => hostname)).toEqual(hostnames);
  for (const entry of entries) expect(entry).toMatchObject({ line: 2, raw: line.trim() });
});

test('the hosts file is looked for where the system has it', () => {
  const scan = (isWindows: boolean, arch: NodeJS.Architecture) =>
    scanHostsFile({ isWindows, folder, arch });
  expect(scan(false, 'x64')).toEqual({ supported: false, path: '', entries: [] });
  const usual = path.join(folder, 'System32/drivers/etc/hosts');
  // No file has been written yet: a missing hosts file counts as supported with no entries, not as
  // an error.
  expect(scan(true, 'x64')).toEqual({ supported: true, path: usual, entries: [] });
  // Windows redirects a 32-bit process from `System32` to another folder, and `Sysnative` leads it
  // to the real one. The entry lies only there, so the x64 scan must miss it and the ia32 scan
  // must find it.
  const other = write('Sysnative/drivers/etc/hosts', '0.0.0.0 mojang.com');
  expect(scan(true, 'x64').entries).toEqual([]);
  expect(scan(true, 'ia32')).toMatchObject({ path: other, entries: [{ ip: '0.0.0.0' }] });
});

const blocked: HostsScanResult = {
  supported: true,
  path: 'C:\\hosts',
  entries: parseHosts("0.0.0.0 mojang.com modrinth.com\n0.0.0.0 a'b.mojang.com"),
};
const clean = { ...blocked, entries: [] };

// Exit code 0 alone is no success: if the second scan still finds entries, the result is
// `verify-failed`.
test.each([
  [{ supported: false, path: '', entries: [] }, 0, clean, { ok: false, reason: 'unsupported' }],
  [clean, 0, clean, { ok: false, reason: 'nothing-to-do' }],
  [blocked, 1223, blocked, { ok: false, reason: 'cancelled' }],
  [blocked, 2, blocked, { ok: false, reason: 'write-failed' }],
  [blocked, -1, blocked, { ok: false, reason: 'write-failed' }],
  [blocked, 0, blocked, { ok: false, reason: 'verify-failed' }],
  [blocked, 0, clean, { ok: true, backupPath: 'C:\\hosts.backup-20260131-235909', commented: 2 }],
])('a repair returns $3 (exit code $1)', async (before, code, after, result) => {
  // The first scan takes the state before the repair, the second the state after it. A third scan
  // would get undefined.
  const scans = [before, after];
  const ran: string[][] = [];
  const repair = repairHostsFile({
    scan: () => scans.shift()!,
    run: async (args) => {
      ran.push(args);
      return code;
    },
    // Months count from 0, so this is 31 January 2026, 23:59:09 local time, as in the name of the
    // backup.
    now: () => new Date(2026, 0, 31, 23, 59, 9),
  });
  expect(await repair).toEqual(result);
  // With no entries or no supported system, the script must not even start.
  if (before !== blocked) expect(ran).toEqual([]);
});

test('nothing but plain host names gets into the script', () => {
  // The second name would close the quoted string and add a command of its own, and the third
  // holds a PowerShell subexpression. Both must be left out, not escaped.
  const script = buildHostsRepairScript(['mojang.com', "'; Remove-Item C:", 'a$(b)'], '1');
  expect(script).toContain("@('mojang.com')");
  expect(script).not.toContain('Remove-Item');
});

test.each<[PlatformName, string[], Record<string, string[]>]>([
  ['linux', ['.config/.data/client.jar'], { fractureiser: ['.config/.data/client.jar'] }],
  ['linux', ['.config/.data/other'], {}],
  ['darwin', ['.config/.data/client.jar'], {}],
  ['win32', ['AppData/Local/Microsoft Edge/other.dll'], {}],
  [
    'win32',
    ['AppData/Local/Microsoft Edge/lib.dll', 'AppData/Roaming/Microsoft/SecurityUpdates/x'],
    {
      fractureiser: ['AppData/Local/Microsoft Edge/lib.dll'],
      weedhack: ['AppData/Roaming/Microsoft/SecurityUpdates'],
    },
  ],
  [
    'win32',
    ['System32/Tasks/JavaSecurityUpdater'],
    { weedhack: ['System32/Tasks/JavaSecurityUpdater'] },
  ],
])('on %s %j tells of the malware %j', (platform, files, found) => {
  for (const file of files) write(file);
  // `APPDATA` and `LOCALAPPDATA` are missing here, so the paths fall back to `AppData` under the
  // home folder.
  const threats = detectInfectionMarkers({ platform, home: folder, env: { WINDIR: folder } });
  expect(
    Object.fromEntries(
      threats.map(({ id, foundPaths }) => [
        id,
        foundPaths.map((each) => path.relative(folder, each)),
      ]),
    ),
  ).toEqual(found);
});

test('a trace of malware that can’t be looked at doesn’t hide the others', () => {
  const trace = write('.config/.data/client.jar');
  // The link points to itself, so following it fails with an error instead of "not found".
  // `client.jar` must be reported all the same.
  symlinkSync('.ref', path.join(folder, '.config/.data/.ref'));
  const threats = detectInfectionMarkers({ platform: 'linux', home: folder, env: {} });
  expect(threats).toMatchObject([{ id: 'fractureiser', foundPaths: [trace] }]);
});
