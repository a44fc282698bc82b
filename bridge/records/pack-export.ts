import type { SuccessResult } from './success-result.ts';

/** A file or folder that an exported pack can hold. */
export interface ExportCandidate {
  /** Relative to the instance folder, with "/". */
  path: string;
  kind: 'dir' | 'file';
  /** In bytes; of a folder, all that it holds. */
  size: number;
  defaultChecked: boolean;
  /** The pack holds only a pointer to where the file can be downloaded. */
  tracked: boolean;
  /** Only top-level folders have this. */
  children?: ExportCandidate[];
}

export type ExportBlockReason =
  'not_found' | 'default_instance' | 'unsupported_loader' | 'install_incomplete';

export interface ExportPreview {
  exportable: boolean;
  reason?: ExportBlockReason;
  /** This and `candidates` are empty when the instance isn't exportable. */
  defaultName: string;
  candidates: ExportCandidate[];
}

export interface TarnpackExportOptions {
  name: string;
  /** The pack's own version, not the game's. */
  version?: string;
  /** The pack's icon. When absent, the pack gets the instance's icon. */
  icon?: string;
  selectedPaths: string[];
}

/**
 * `skipped`: chosen files that are missing. `withheld`: names of files that players must download
 * themselves when they import the pack. `error`: an `ExportBlockReason`, "canceled" or a text.
 * `code`: the error code, such as "ENOSPC". If `code` is "FILE_NAME", `error` is a file name that
 * the launcher refuses in packs.
 */
export type ExportResult = { skipped: string[]; withheld?: string[] } & SuccessResult<
  { path: string },
  { code?: string | undefined }
>;
