import { homedir } from 'node:os';
import path from 'node:path';

/** The launcher's own folder. It never moves. JavaScript, as the program's entry tells. */
export const USER_DATA_DIR = process.env.TARNWICK_HOME
  ? path.resolve(process.env.TARNWICK_HOME)
  : systemUserDataDir(process.env, homedir());

/**
 * @param {NodeJS.ProcessEnv} env
 * @param {string} home
 */
function systemUserDataDir(env, home) {
  switch (process.platform) {
    case 'win32':
      return path.join(env.APPDATA || path.join(home, 'AppData', 'Roaming'), 'Tarnwick');
    case 'darwin':
      return path.join(home, 'Library', 'Application Support', 'Tarnwick');
    default:
      return path.join(env.XDG_DATA_HOME || path.join(home, '.local', 'share'), 'tarnwick');
  }
}
