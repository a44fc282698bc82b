import { getGames } from '../../core/registry.ts';
import { getInstanceManager } from '../records/instance-manager.ts';

/** Versions with which games run. Windows lets nobody replace the files that these have open. */
export function findPlayedVersions(): string[] {
  return getGames()
    .getRunningInstances()
    .flatMap((id) => getInstanceManager().getInstance(id)?.versionId ?? []);
}
