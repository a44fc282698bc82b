/** The operating system, as Node.js names it. */
export type PlatformName = 'win32' | 'darwin' | 'linux';

export interface OsInfo {
  /** "Unknown" when the system doesn't tell. */
  osName: string;
  osVersion: string;
  /** This, `arch` and `mojangPlatform` are empty on a platform that the game doesn't support. */
  os: 'windows' | 'osx' | 'linux' | '';
  arch: 'x86' | 'x64' | 'arm64' | '';
  /** As Mojang's list of Java runtimes names the platform, such as "mac-os-arm64". */
  mojangPlatform: string;
}

/** Features that work only if this build has the address or the key that they need. */
export interface BuildFeatures {
  analytics: boolean;
  discord: boolean;
  /** The list of public servers. */
  servers: boolean;
}

/** In MiB. */
export interface MemoryInfo {
  totalMB: number;
  /** The default memory limit of a game. */
  autoMB: number;
  minMB: number;
}

export interface GpuStatus {
  /** The pages are drawn without the graphics card. */
  softwareRendering: boolean;
}
