import { getGames } from '../../core/registry.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { getInstaller } from './installer.ts';

/** Checks to make before an instance is changed: they throw while it is in use. */

export function assertNotPlaying(id: string): void {
  if (getGames().isLaunchingOrRunning(id)) {
    throw new VersionManagerError('GAME_RUNNING', `Instance is running: ${id}`);
  }
}

export function assertNotInstalling(id: string): void {
  if (getInstaller().isInstalling(id)) {
    throw new VersionManagerError('INSTALL_IN_PROGRESS', `Instance is installing: ${id}`);
  }
}
