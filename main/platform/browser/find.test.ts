/*
 * Checks how browsers are found, which installation is advised when there is none, and where a
 * browser's profile goes. Tests that pass in the platform or the release text run on any system.
 * Those that build links or look at real paths run on Linux only, in temporary folders to which
 * the environment is pointed.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { browserCandidates, findBrowsers, installAdvice, profileFolderFor } from './find.ts';

test('browsers are looked for in the folders of PATH, except relative ones', () => {
  const found = browserCandidates('linux', { PATH: '/usr/bin:.:/opt/bin' });
  // The name counts before the folder: `chromium` is tried in both folders before the next name
  // gets its turn. The `.` yields no candidate.
  expect(found.slice(0, 3)).toEqual([
    '/usr/bin/chromium',
    '/opt/bin/chromium',
    '/usr/bin/google-chrome-stable',
  ]);
});

test.runIf(process.platform === 'linux')('a browser with several names is one browser', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'browsers-'));
  const [usrBin, bin] = [path.join(folder, 'usr-bin'), path.join(folder, 'bin')];
  mkdirSync(usrBin);
  symlinkSync(usrBin, bin);
  const chrome = path.join(usrBin, 'google-chrome-stable');
  writeFileSync(chrome, '', { mode: 0o755 });
  symlinkSync(chrome, path.join(usrBin, 'google-chrome'));
  vi.stubEnv('PATH', `${usrBin}:${bin}`);
  // Two folders times two names make four paths to one file, and only its real path is reported.
  // The filter drops browsers that the machine itself may have.
  expect(findBrowsers().filter((file) => file.startsWith(folder))).toEqual([chrome]);
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.runIf(process.platform === 'linux')(
  'a Flatpak’s browser that fails under a shorter name is tried under its own',
  () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'browsers-'));
    const exports = path.join(folder, 'flatpak/exports/bin');
    mkdirSync(exports, { recursive: true });
    const chromium = path.join(exports, 'org.chromium.Chromium');
    writeFileSync(chromium, '', { mode: 0o755 });
    const link = path.join(folder, 'chromium');
    symlinkSync(chromium, link);
    vi.stubEnv('PATH', folder);
    vi.stubEnv('XDG_DATA_HOME', folder);
    const found = findBrowsers().filter((file) => file.startsWith(folder));
    // Unlike in the test before, the link and its target are both kept, with the link first, so
    // the second is there to try if the first fails.
    expect(found).toEqual([link, chromium]);
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  },
);

test('knows where browsers lie on Windows and macOS', () => {
  const env = { ProgramFiles: 'C:\\Program Files', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' };
  expect(browserCandidates('win32', env)).toContain(
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  );
  expect(browserCandidates('darwin', { HOME: '/Users/a' })).toContain(
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  );
});

// `ID_LIKE` alone can't decide: Mint and Zorin share the same value but get different advice.
// Likewise, Fedora's own `ID` is not enough once `OSTREE_VERSION` is present. An empty release
// text still gets advice, with `apt-get`.
test.each([
  ['ID=ubuntu\nID_LIKE=debian', 'snap install'],
  ['ID=linuxmint\nID_LIKE="ubuntu debian"', 'apt-get'],
  ['ID=pop\nID_LIKE="ubuntu debian"', 'apt-get'],
  ['ID=zorin\nID_LIKE="ubuntu debian"', 'snap install'],
  ['NAME="Debian"\nID=debian', 'apt-get'],
  ['ID=nobara\nID_LIKE="rhel centos fedora"', 'dnf'],
  ['ID="opensuse-tumbleweed"\nID_LIKE="opensuse suse"', 'zypper'],
  ['ID=steamos\nID_LIKE=arch', 'flatpak install org.chromium.Chromium'],
  ["ID=fedora\nVARIANT_ID=silverblue\nOSTREE_VERSION='43.1'", 'flatpak install'],
  ['', 'apt-get'],
])('on a system with %j, the advice is to install a browser with %s', (release, program) => {
  expect(installAdvice(release)).toContain(program);
});

test.runIf(process.platform === 'linux')(
  'a browser that may only write into its own folder has its profile there',
  () => {
    expect(profileFolderFor('/snap/bin/chromium', '/data')).toMatch(/\/snap\/chromium\/common\//);
    // A browser without such a limit gets the given folder back unchanged.
    expect(profileFolderFor('/usr/bin/sh', '/data')).toBe('/data');
  },
);
