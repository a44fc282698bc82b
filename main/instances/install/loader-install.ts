import type { LoaderInstallerInfo } from '../records/loader-version.ts';
import type { InstallRun } from './install-job.ts';

/** Forge or NeoForge, whose versions are made by running their installer. */
export async function installLoader(
  _run: InstallRun,
  { gameType }: LoaderInstallerInfo,
): Promise<never> {
  const name = gameType === 'forge' ? 'Forge' : 'NeoForge';
  throw new Error(`${name} can't be installed yet`);
}
