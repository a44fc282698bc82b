/** Versions that lie on this machine may carry other types, too. */
export type VersionType = 'release' | 'snapshot' | 'old_beta' | 'old_alpha' | 'pending' | 'custom';

/** One selectable version of the game. Times are ISO 8601, or empty. */
export interface VersionEntry {
  id: string;
  type: VersionType;
  /** Of its description; "local:<id>" for one that lies on this machine. */
  url: string;
  sha1?: string;
  time: string;
  releaseTime: string;
}

/** The game's own list, newest first. */
export interface VersionManifest {
  /** Ids. */
  latest: { release: string; snapshot: string };
  versions: VersionEntry[];
}

/** One build of a mod loader for one version of the game. */
export interface ModdedVersionEntry extends VersionEntry {
  /** The game version, twice. */
  minecraft: string;
  mcversion: string;
  /** The loader's version. */
  loader: string;
  recommended: boolean;
  /** 0: described by `url`. 1: made by running the loader's installer. */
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
