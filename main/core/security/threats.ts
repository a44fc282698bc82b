/*
 * Looks for the paths that two families of malware leave behind and reports a family as soon as
 * one of its paths is found. A detector builds candidate paths from the platform, the home folder
 * and the environment, and keeps those that exist with the right file type; contents aren't read.
 * The machine is a parameter, so a caller can point the search at another folder.
 */
import { homedir } from 'node:os';
import path from 'node:path';
import type { ThreatReport } from '../../../bridge/records/security.ts';
import { statusAtOnce } from '../../base/files/status.ts';
import { platformInfo, type PlatformName } from '../../base/platform-info.ts';
import { windowsFolder } from '../../base/windows-program.ts';
import { endpointTable } from '../endpoints.ts';

export interface Machine {
  platform: PlatformName;
  home: string;
  env: NodeJS.ProcessEnv;
}

const DETECTORS = [
  {
    id: 'fractureiser',
    // A function, so the address is read when something is found and not when this module loads.
    infoUrl: () => endpointTable.FRACTUREISER_INFO_URL,
    find: findFractureiser,
  },
  {
    id: 'weedhack',
    infoUrl: () => endpointTable.WEEDHACK_INFO_URL,
    find: findWeedhack,
  },
] as const;

/** Looks for files that known families of malware leave on a machine. */
export function detectInfectionMarkers(
  machine: Machine = { platform: platformInfo.platform, home: homedir(), env: process.env },
): ThreatReport[] {
  return DETECTORS.flatMap(({ id, infoUrl, find }) => {
    const foundPaths = find(machine);
    return foundPaths.length > 0 ? [{ id, foundPaths, infoUrl: infoUrl() }] : [];
  });
}

function findFractureiser({ platform, home, env }: Machine): string[] {
  if (platform === 'linux') {
    return filesIn(path.join(home, '.config/.data'), ['.ref', 'client.jar', 'lib.jar']);
  }
  if (platform !== 'win32') return [];
  const startup = path.join(roaming(home, env), 'Microsoft/Windows/Start Menu/Programs/Startup');
  // Edge keeps its own data in `Microsoft/Edge`; a folder whose name has a space instead isn't the
  // browser's.
  const fakeBrowser = path.join(
    env.LOCALAPPDATA || path.join(home, 'AppData/Local'),
    'Microsoft Edge',
  );
  return [
    ...filesIn(startup, ['run.bat']),
    ...filesIn(fakeBrowser, ['.ref', 'client.jar', 'lib.dll', 'libWebGL64.jar', 'run.bat']),
  ];
}

function findWeedhack({ platform, home, env }: Machine): string[] {
  if (platform !== 'win32') return [];
  const updates = path.join(roaming(home, env), 'Microsoft/SecurityUpdates');
  // The folder counts by itself, even when empty. With `Updater.vbs` in it, both paths are
  // reported.
  return [
    ...(statusAtOnce(updates)?.isDirectory() ? [updates] : []),
    ...filesIn(updates, ['SecurityInfo.json', 'Updater.vbs', 'security.lock']),
    ...filesIn(path.join(windowsFolder(env), 'System32/Tasks'), ['JavaSecurityUpdater']),
  ];
}

function roaming(home: string, env: NodeJS.ProcessEnv): string {
  // `||` also passes over an empty variable, which would otherwise give a path relative to the
  // working directory.
  return env.APPDATA || path.join(home, 'AppData/Roaming');
}

/** Passes over a file that the user may not look at: the others still count. */
function filesIn(folder: string, names: string[]): string[] {
  return names
    .map((name) => path.join(folder, name))
    .filter((file) => statusAtOnce(file)?.isFile());
}
