import { homedir } from 'node:os';
import path from 'node:path';

/** The launcher's own folder. It never moves. (JavaScript, since tools on an older Node.js read it.) */
export const USER_DATA_DIR = process.env.TARNWICK_HOME
  ? path.resolve(process.env.TARNWICK_HOME)
  : path.join(appDataDir(), process.platform === 'linux' ? 'tarnwick' : 'Tarnwick');

/** Where programs of this system keep their data. */
export function appDataDir() {
  const home = homedir();
  switch (process.platform) {
    case 'win32':
      return process.env.APPDATA || path.join(home, 'AppData', 'Roaming');
    case 'darwin':
      return path.join(home, 'Library', 'Application Support');
    default:
      return process.env.XDG_DATA_HOME || path.join(home, '.local', 'share');
  }
}
