import type { InstallerLoader } from '../../../bridge/game-types.ts';

/** One build of a loader whose versions are made by its installer. */
export interface LoaderBuild {
  /** Its version in the Maven repository. */
  raw: string;
  loaderVersion: string;
  mcVersion: string;
  stable: boolean;
  installerUrl: string;
  loader: InstallerLoader;
  recommended?: boolean;
}
