import type { InstallerLoader } from '../../../bridge/game-types.ts';

/** A published build of Forge or NeoForge, with its installer. */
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
