/*
 * Installs a version's game files and returns its id under the name that install results use.
 */
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { installGameFiles } from './game-installer.ts';
import type { InstallRun } from './install-job.ts';

export async function installGameVersion(run: InstallRun, version: ResolvedVersion) {
  await installGameFiles(run, version);
  return { minecraftVersion: version.id };
}
