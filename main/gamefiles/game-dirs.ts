import {
  ASSETS_DIR,
  INSTALLERS_DIR,
  LIBRARIES_DIR,
  RUNTIME_DIR,
  VERSIONS_DIR,
} from '../core/paths.ts';

/** The folders that all instances share. */
export interface GameDirs {
  librariesDir: string;
  assetsDir: string;
  versionsDir: string;
  runtimeDir: string;
}

export function gameDirs(): GameDirs {
  return {
    librariesDir: LIBRARIES_DIR,
    assetsDir: ASSETS_DIR,
    versionsDir: VERSIONS_DIR,
    runtimeDir: RUNTIME_DIR,
  };
}

/** Where the installers of loaders stay after they ran. */
export function getInstallersDir(): string {
  return INSTALLERS_DIR;
}
