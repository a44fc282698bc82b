import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { platformInfo } from '../base/platform-info.ts';
import { appDataDir } from './user-data-dir.js';

/** The default folders of other launchers; they need not exist. */

export function officialLauncherDir(): string {
  if (platformInfo.isWindows) return path.join(appDataDir(), '.minecraft');
  if (platformInfo.isMacOS) return path.join(appDataDir(), 'minecraft');
  return firstExisting(
    path.join(homedir(), '.minecraft'),
    flathubData('com.mojang.Minecraft', '.minecraft'),
  );
}

export function curseforgeAppDir(): string {
  return firstExisting(
    path.join(homedir(), 'curseforge', 'minecraft'),
    path.join(homedir(), 'Documents', 'curseforge', 'minecraft'),
  );
}

export function modrinthAppDir(): string {
  return firstExisting(
    path.join(appDataDir(), 'ModrinthApp'),
    flathubData('com.modrinth.ModrinthApp', 'data/ModrinthApp'),
  );
}

/** The folder of Prism Launcher or of MultiMC: both have the same layout. */
export function prismLauncherDirs(): string {
  const home = homedir();
  const prism = path.join(appDataDir(), 'PrismLauncher');
  if (platformInfo.isWindows) {
    return firstExisting(
      prism,
      path.join(appDataDir(), 'MultiMC'),
      path.join(home, 'scoop', 'apps', 'multimc', 'current'),
      'C:\\MultiMC',
    );
  }
  if (platformInfo.isMacOS) return firstExisting(prism, path.join(appDataDir(), 'MultiMC'));
  return firstExisting(
    prism,
    path.join(home, '.local', 'share', 'multimc'),
    path.join(home, '.multimc'),
    flathubData('org.prismlauncher.PrismLauncher', 'data/PrismLauncher'),
  );
}

/** Programs from Flathub, which exist on Linux only, have folders of their own. */
function flathubData(program: string, folder: string): string {
  return path.join(homedir(), '.var/app', program, folder);
}

/** Returns the first folder if none exists. */
function firstExisting(...folders: [string, ...string[]]): string {
  return folders.find((folder) => existsSync(folder)) ?? folders[0];
}
