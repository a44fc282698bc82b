/** The JSON file of a version on this machine may hold a type that isn't listed here. */
export type VersionType = 'release' | 'snapshot' | 'old_beta' | 'old_alpha' | 'pending' | 'custom';

/** One selectable version of the game. Times are ISO 8601, or empty. */
export interface VersionEntry {
  id: string;
  type: VersionType;
  /** The address of the version's JSON file; "local:<id>" for a version on this machine. */
  url: string;
  sha1?: string;
  time: string;
  releaseTime: string;
}

/** The versions of the game, newest first. */
export interface VersionManifest {
  /** Ids. */
  latest: { release: string; snapshot: string };
  versions: VersionEntry[];
}

/** One build of a mod loader for one version of the game. */
export interface ModdedVersionEntry extends VersionEntry {
  /** This and `mcversion` both hold the game version. */
  minecraft: string;
  mcversion: string;
  /** The loader's version. */
  loader: string;
  recommended: boolean;
  /** 0: `url` leads to the version's JSON file. 1: the loader's installer creates that file. */
  installMethod: 0 | 1;
  installerUrl?: string;
  /** With an installer: the build's version in its Maven repository. */
  raw?: string;
}

export interface ModdedVersionList {
  /** Game versions. */
  supportedVersions: string[];
  versions: ModdedVersionEntry[];
}
