/** "mmc" is an export of MultiMC or Prism Launcher. */
export type PackFileFormat = 'tarnpack' | 'mrpack' | 'curseforge' | 'mmc';

/** What a modpack file holds, read before it is imported. */
export interface PackFilePreview {
  format: PackFileFormat;
  name: string;
  summary?: string;
  author?: string;
  minecraftVersion: string;
  loader?: { name: string; version: string };
  modCount: number;
  /** A data URL, an address or the name of a built-in icon. */
  fallbackIconUrl?: string;
  /** The pack has a pre-launch command, which may download mods. The command isn't imported. */
  hasLaunchCommand?: boolean;
  importable: boolean;
  /** Why the file isn't importable. */
  reason?: 'no-version' | 'unknown-loader';
  filename: string;
}

export interface PackFileImportRequest {
  filePath: string;
  instanceName?: string;
  /** An icon as a data URL. */
  iconBase64?: string;
}

export interface OptifineImportRequest {
  filePath: string;
  instanceName?: string;
  icon?: string;
}

export type OptifineFilePreview =
  | {
      recognized: true;
      mcVersion: string;
      edition: string;
      optifineVersion: string;
      /** The file also works as a mod of Forge. */
      modCompatible: boolean;
      filename: string;
    }
  | { recognized: false; filename: string };
