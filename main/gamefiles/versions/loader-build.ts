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

/**
 * A loader's version without that of the game, which some repositories, packs and launchers write
 * before or after it: "1.20.1-47.1.106", "10.13.4.1614-1.7.10".
 */
export function withoutGameVersion(version: string, gameVersion: string): string {
  const rest = `-${version}-`.replaceAll(`-${gameVersion}-`, '-').slice(1, -1);
  return rest || version;
}
