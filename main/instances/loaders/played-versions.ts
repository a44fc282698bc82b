import { getGames } from '../../core/registry.ts';
import { getInstanceManager } from '../records/instance-manager.ts';

/** Returns the versions of running games. Windows doesn't allow their files to be replaced. */
export function findPlayedVersions(): string[] {
  return getGames()
    .getRunningInstances()
    .flatMap((id) => getInstanceManager().getInstance(id)?.versionId ?? []);
}
