import { accessSync, constants, existsSync, readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { StartError } from '../../base/errors.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';

/** In the order of preference. */
const LINUX_COMMANDS = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];

const FLATPAK_APPS = ['org.chromium.Chromium', 'com.google.Chrome', 'com.microsoft.Edge'];

/** Chrome comes last: macOS may take the launcher's Chrome for the one that the player uses. */
const MAC_APPS = ['Chromium', 'Microsoft Edge', 'Google Chrome'];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  // Comes with Windows.
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The command that installs a browser, for each family of Linux systems. */
const ADVICE: Record<string, string> = {
  ubuntu: 'sudo snap install chromium',
  // These two are like Ubuntu, but come without Snap.
  linuxmint: 'sudo apt-get install chromium',
  pop: 'sudo apt-get install chromium',
  debian: 'sudo apt-get install chromium',
  fedora: 'sudo dnf install chromium',
  rhel: 'sudo dnf install chromium',
  arch: 'sudo pacman -S chromium',
  suse: 'sudo zypper install chromium',
  alpine: 'sudo apk add chromium',
};

/** Systems whose own files can't be changed get their programs as Flatpaks. */
const SEALED_SYSTEM = /^(?:ID="?steamos\b|OSTREE_VERSION=)/m;

/** The files of browsers that can draw the windows, the best first. Fails when there is none. */
export function findBrowsers(): string[] {
  const candidates = browserCandidates(platformInfo.platform, process.env).filter(isExecutable);
  // Keeps one path to each browser. For a Flatpak browser, also keeps the path that ends with the
  // app's name, since `profileFolderFor` needs that name.
  const found = uniqueBy(candidates, (file) => `${realFile(file)}:${isBoxed(file)}`);
  // Snap's and Flatpak's browsers come last: they may not read every folder.
  const sorted = found.toSorted((a, b) => +isBoxed(a) - +isBoxed(b));
  if (sorted.length > 0) return sorted;
  throw new StartError(
    platformInfo.isLinux
      ? `No browser was found to draw the windows. Install Chromium, for example with: ${installAdvice(osRelease())}`
      : 'No browser was found to draw the windows. Install Google Chrome (google.com/chrome), Chromium or Microsoft Edge.',
  );
}

export function browserCandidates(platform: PlatformName, env: NodeJS.ProcessEnv): string[] {
  switch (platform) {
    case 'linux': {
      const folders = (env.PATH ?? '').split(':').filter((folder) => folder.startsWith('/'));
      const flatpaks = ['/var/lib', env.XDG_DATA_HOME || `${env.HOME}/.local/share`].map(
        (folder) => `${folder}/flatpak/exports/bin`,
      );
      return [
        ...LINUX_COMMANDS.flatMap((command) => folders.map((folder) => `${folder}/${command}`)),
        ...FLATPAK_APPS.flatMap((app) => flatpaks.map((folder) => `${folder}/${app}`)),
      ];
    }
    case 'darwin':
      return MAC_APPS.flatMap((name) =>
        ['', env.HOME ?? ''].map(
          (root) => `${root}/Applications/${name}.app/Contents/MacOS/${name}`,
        ),
      );
    case 'win32': {
      const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA];
      return WINDOWS_PROGRAMS.flatMap((program) =>
        roots.filter((root) => root).map((root) => path.win32.join(root!, program)),
      );
    }
  }
}

/**
 * The folder for a browser's profile. Snap's and Flatpak's browsers can't write into the launcher's
 * hidden folder, so their profile lies in a folder of their own.
 */
export function profileFolderFor(browser: string, wanted: string): string {
  if (isSnap(browser)) return path.join(homedir(), 'snap', 'chromium', 'common', 'tarnwick');
  const app = FLATPAK_APPS.find((name) => name === path.basename(browser));
  return app ? path.join(homedir(), '.var', 'app', app, 'data', 'tarnwick') : wanted;
}

/** The command that installs a browser on the system that this text of "os-release" describes. */
export function installAdvice(release: string): string {
  if (SEALED_SYSTEM.test(release)) return `flatpak install ${FLATPAK_APPS[0]}`;
  const ids = [...release.matchAll(/^ID(?:_LIKE)?="?([^"\n]+)"?$/gm)].flatMap(([, names]) =>
    names!.split(/[ -]/),
  );
  const known = ids.find((id) => Object.hasOwn(ADVICE, id));
  return ADVICE[known ?? 'debian']!;
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** On Linux one browser often has several names, and "/bin" may be another name of "/usr/bin". */
function realFile(file: string): string {
  return platformInfo.isLinux ? realpathSync(file) : file;
}

function isBoxed(file: string): boolean {
  return isSnap(file) || FLATPAK_APPS.includes(path.basename(file));
}

/** Ubuntu's `chromium-browser` is only a script that starts Snap's browser. */
function isSnap(file: string): boolean {
  if (!platformInfo.isLinux) return false;
  if (file.startsWith('/snap/') || realpathSync(file) === '/usr/bin/snap') return true;
  return path.basename(file) === 'chromium-browser' && existsSync('/snap/bin/chromium');
}

function osRelease(): string {
  try {
    return readFileSync('/etc/os-release', 'utf8');
  } catch {
    return '';
  }
}
