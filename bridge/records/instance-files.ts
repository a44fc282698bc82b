export interface FileEntry {
  name: string;
  isDirectory: boolean;
  /** In bytes. */
  size: number;
  /** ISO 8601. */
  modifiedAt: string;
}

export interface ScreenshotEntry {
  name: string;
  /** In bytes. */
  size: number;
  /** ISO 8601. */
  modifiedAt: string;
  /** "quenfall-screenshot://<instance id>/<file name>" */
  url: string;
}

export interface ScreenshotAdded extends ScreenshotEntry {
  instanceId: string;
}

export interface ModFileEntry {
  filename: string;
  /** Made from the file name. */
  name: string;
  enabled: boolean;
  /** ISO 8601. */
  updatedAt: string;
  /** In bytes. */
  size: number;
}

export type ImportFolder = 'mods' | 'resourcepacks' | 'shaderpacks';

export interface ImportFilesResult {
  imported: number;
  errors: string[];
  /** The new names of files that were renamed because a file with their name already existed. */
  renamed?: string[];
}

export interface IconBytes {
  bytes: Uint8Array;
  mimeType: string;
}

/** `canceled`: the user closed the save dialog. */
export type SaveScreenshotResult =
  { success: true } | { success: false; canceled: true } | { success: false; error: string };
