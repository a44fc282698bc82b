import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { isSafeName } from '../../base/files/names.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { RESOURCES_DIR, USER_DATA_DIR } from '../paths.ts';

const USUAL_NAME = 'tarnwick-updater';

/** Where downloads of the updater lie. Whoever packages the program can give the folder a name. */
export function updaterCacheDir(configFile = path.join(RESOURCES_DIR, 'app-update.yml')): string {
  return path.join(cacheRoot(process.env), configuredName(configFile) ?? USUAL_NAME);
}

/** Accepts only a plain name, not a path: the updater deletes this folder and all that it holds. */
function configuredName(file: string): string | undefined {
  try {
    const name = /^updaterCacheDirName:(.*)$/m.exec(readFileSync(file, 'utf8'))?.[1]?.trim();
    return name && isSafeName(name) ? name : undefined;
  } catch {
    return undefined;
  }
}

function cacheRoot(env: NodeJS.ProcessEnv): string {
  if (env.TARNWICK_HOME) return USER_DATA_DIR;
  const home = homedir();
  if (platformInfo.isWindows) return env.LOCALAPPDATA || path.join(home, 'AppData/Local');
  if (platformInfo.isMacOS) return path.join(home, 'Library/Caches');
  return env.XDG_CACHE_HOME || path.join(home, '.cache');
}
