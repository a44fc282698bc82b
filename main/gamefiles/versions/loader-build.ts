import type { InstallerLoader } from '../../../bridge/game-types.ts';

/** One build of a loader whose versions are made by its installer. */
export interface LoaderBuild {
  /** Its version in the Maven repository. */
  raw: string;
  loaderVersion: string;
  mcVersion: string;
  stable: boolean;
  /** 1: the installer only carries files. 2: it runs processors. */
  format: 1 | 2;
  installerUrl: string;
  loader: InstallerLoader;
  recommended?: boolean;
}
