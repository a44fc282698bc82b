/** One build of Forge or NeoForge. */
export interface LoaderBuild {
  /** Its version in the Maven repository. */
  raw: string;
  loaderVersion: string;
  mcVersion: string;
  stable: boolean;
  /** 1: the installer only carries files. 2: it runs processors. */
  format: 1 | 2;
  installerUrl: string;
  loader: 'forge' | 'neoforge';
  recommended?: boolean;
}
