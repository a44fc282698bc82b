import type { GameType } from '../game-types.ts';
import type { VersionType } from './versions.ts';

/** A version's description: the game's own format, with additions of the launcher. */
export interface VersionJson {
  id: string;
  /**
   * Set when the description comes from a modpack or another launcher, and not from the publisher. It
   * may have the id of a published version, so its files lie in a place of their own.
   */
  broughtBy?: 'pack' | 'launcher';
  /** The version that this one extends. */
  inheritsFrom?: string;
  type?: VersionType;
  time?: string;
  releaseTime?: string;
  mainClass?: string;
  /** Id of the version folder whose jar the game runs; the version's own when absent. */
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

/** A description merged with all that it extends, ready to install and to launch. */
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
  /** The version that the game itself asks for, when `javaVersion` is a newer one for its mods. */
  gameJavaVersion?: JavaVersionReference;
  clientDownload?: RemoteFile;
  clientMappingsDownload?: RemoteFile;
  logging?: VersionLogging;
  data?: InstallerData;
  processors?: InstallerProcessor[];
  jarMods?: JarMods;
  /** What the game runs as, which may differ from the machine's own. */
  gameArch: string;
}

/** A text, or texts that hold only where the rules allow. */
export type ArgumentEntry = string | { rules: Rule[]; value: string | string[] };

export interface Rule {
  /** Anything but "allow" disallows. */
  action: string;
  os?: {
    name?: string;
    arch?: string;
    /** A regular expression over the system's release text. */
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
  /** The repository. */
  url?: string;
  downloads?: {
    artifact?: LibraryArtifact;
    classifiers?: Record<string, LibraryArtifact>;
  };
  /** By system name; the classifier may contain "${arch}". */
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
  /** Below the libraries folder; when absent, where Maven keeps the coordinate. */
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
  /** Like the class path, Maven coordinates. */
  jar: string;
  classpath?: string[];
  args: string[];
  /** Absent: both. */
  sides?: string[];
}

/** Archives that are laid over the game's own jar. */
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
