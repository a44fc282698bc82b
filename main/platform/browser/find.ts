import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import { StartError } from '../../base/errors.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';

/** In the order of preference. Snap's Chromium comes last: it may not read every folder. */
const LINUX_COMMANDS = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];

const MAC_APPS = ['Google Chrome', 'Chromium', 'Microsoft Edge'];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  // Comes with Windows.
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The file of the browser that draws the windows. */
export function findBrowser(): string {
  const found = browserCandidates(platformInfo.platform, process.env).find(isExecutable);
  if (found) return found;
  throw new StartError(
    platformInfo.isLinux
      ? 'No browser was found to draw the windows. Install the package "chromium", for example with: sudo apt-get install chromium'
      : 'No browser was found to draw the windows. Install Google Chrome, Chromium or Microsoft Edge.',
  );
}

export function browserCandidates(platform: PlatformName, env: NodeJS.ProcessEnv): string[] {
  switch (platform) {
    case 'linux': {
      const folders = (env.PATH ?? '').split(':').filter((folder) => folder.startsWith('/'));
      return LINUX_COMMANDS.flatMap((command) => folders.map((folder) => `${folder}/${command}`));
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

export function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
