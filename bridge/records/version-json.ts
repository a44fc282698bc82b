import type { GameType } from '../game-types.ts';
import type { VersionType } from './versions.ts';

/** A version's description: the game's own format, with additions of the launcher. */
export interface VersionJson {
  id: string;
  /**
   * Set if a modpack or another launcher brought this version. A published version may have the
   * same id, so the files of this one are stored in separate folders.
   */
  broughtBy?: 'pack' | 'launcher';
  inheritsFrom?: string;
  type?: VersionType;
  time?: string;
  releaseTime?: string;
  mainClass?: string;
  /** Version folder whose jar the game runs. Default: the parent's, or `id` if it has no parent. */
  jar?: string;
  /** The old form of `arguments`: game arguments only, separated by spaces. */
  minecraftArguments?: string;
  arguments?: {
    game?: ArgumentEntry[];
    jvm?: ArgumentEntry[];
    'default-user-jvm'?: ArgumentEntry[];
  };
  libraries?: LibraryEntry[];
  /** Id of the asset index. */
  assets?: string;
  assetIndex?: AssetIndexReference;
  javaVersion?: JavaVersionReference;
  downloads?: Partial<Record<VersionDownloadKind, RemoteFile>>;
  logging?: VersionLogging;
  data?: InstallerData;
  processors?: InstallerProcessor[];
  jarMods?: JarMods;
}

/** A version's description, merged with those of the versions that it inherits from. */
export interface ResolvedVersion {
  id: string;
  type: VersionType;
  gameType: GameType;
  mainClass: string;
  arguments: {
    game: ArgumentEntry[];
    jvm: ArgumentEntry[];
    defaultUserJvm: ArgumentEntry[];
  };
  libraries: LibraryEntry[];
  jar: string;
  assets: string;
  assetIndex: AssetIndexReference;
  javaVersion: JavaVersionReference;
  /** The game's own Java version. Set only if `javaVersion` is a newer one for the mod loader. */
  gameJavaVersion?: JavaVersionReference;
  clientDownload?: RemoteFile;
  clientMappingsDownload?: RemoteFile;
  logging?: VersionLogging;
  data?: InstallerData;
  processors?: InstallerProcessor[];
  jarMods?: JarMods;
  /** The architecture of the Java that runs the game, such as "x64". The machine's may differ. */
  gameArch: string;
}

/** An argument that is always passed, or arguments that are passed only if the rules allow it. */
export type ArgumentEntry = string | { rules: Rule[]; value: string | string[] };

export interface Rule {
  /** Anything but "allow" disallows. */
  action: string;
  os?: {
    name?: string;
    arch?: string;
    /** A regular expression that the system's version must match. */
    version?: string;
    versionRange?: { min?: string; max?: string };
  };
  features?: Record<string, boolean>;
}

export interface RemoteFile {
  url: string;
  sha1: string;
  size: number;
}

export interface LibraryEntry {
  /** A Maven coordinate. */
  name: string;
  /** The address of the Maven repository that has the library. */
  url?: string;
  downloads?: {
    artifact?: LibraryArtifact;
    classifiers?: Record<string, LibraryArtifact>;
  };
  /** Maven classifiers by system name. "${arch}" in a classifier stands for 32 or 64. */
  natives?: Record<string, string>;
  extract?: { exclude?: string[] };
  rules?: Rule[];
  includeInClasspath?: boolean;
  /** A folder below the libraries folder, for a library that other versions must not share. */
  folder?: string;
  /** False for a jar that no repository serves. */
  downloadable?: boolean;
}

export interface LibraryArtifact extends RemoteFile {
  /** Relative to the libraries folder. When absent, the path follows from the Maven coordinate. */
  path?: string;
}

export interface AssetIndexReference extends RemoteFile {
  id: string;
  totalSize?: number;
}

export interface JavaVersionReference {
  component: string;
  majorVersion: number;
}

export type VersionDownloadKind = 'client' | 'client_mappings' | 'server' | 'server_mappings';

export interface VersionLogging {
  client?: {
    argument: string;
    file: RemoteFile & { id: string };
    type: string;
  };
}

/** Values that a loader's installer hands to its processors. */
export type InstallerData = Record<string, { client: string; server?: string }>;

/** A program that a loader's installer runs once. */
export interface InstallerProcessor {
  /** A Maven coordinate, like each entry of `classpath`. */
  jar: string;
  classpath?: string[];
  args: string[];
  /** "client", "server" or both. When absent, the program runs for both. */
  sides?: string[];
}

/** Archives whose files are added to the game's own jar, or replace files in it. */
export interface JarMods {
  base: { url: string; sha1: string };
  files: (string | JarModFile)[];
}

export interface JarModFile {
  file: string;
  url?: string;
  sha1?: string;
  size?: number;
}
