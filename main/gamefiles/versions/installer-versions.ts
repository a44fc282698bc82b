import type { InstallerLoader } from '../../../bridge/game-types.ts';
import type { ModdedVersionEntry, ModdedVersionList } from '../../../bridge/records/versions.ts';
import { listAllForgeVersions } from './forge-builds.ts';
import type { LoaderBuild } from './loader-build.ts';
import { listAllNeoForgeVersions } from './neoforge-builds.ts';

const LISTS: Record<InstallerLoader, () => Promise<LoaderBuild[]>> = {
  forge: listAllForgeVersions,
  neoforge: listAllNeoForgeVersions,
};

/** Every build of a loader whose versions are made by its installer. Fails without the network. */
export async function installerVersionList(loader: InstallerLoader): Promise<ModdedVersionList> {
  const builds = await LISTS[loader]();
  return {
    supportedVersions: [...new Set(builds.map((build) => build.mcVersion))],
    versions: builds.map(entryOf),
  };
}

/** Returns the version id of a loader that comes with an installer, such as Forge. */
export function installerVersionId(
  loader: string,
  gameVersion: string,
  loaderVersion: string,
): string {
  return `${gameVersion}-${loader}-${loaderVersion}`;
}

function entryOf(build: LoaderBuild): ModdedVersionEntry {
  const { loader, loaderVersion, mcVersion } = build;
  return {
    id: installerVersionId(loader, mcVersion, loaderVersion),
    type: build.stable ? 'release' : 'snapshot',
    url: '',
    time: '',
    releaseTime: '',
    minecraft: mcVersion,
    mcversion: mcVersion,
    loader: loaderVersion,
    recommended: build.recommended ?? false,
    installMethod: 1,
    installerUrl: build.installerUrl,
    raw: build.raw,
  };
}
