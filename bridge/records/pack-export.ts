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
  /** Only of the folders at the top. */
  children?: ExportCandidate[];
}

export type ExportBlockReason =
  'not_found' | 'default_instance' | 'unsupported_loader' | 'install_incomplete';

export interface ExportPreview {
  exportable: boolean;
  reason?: ExportBlockReason;
  /** Empty when not exportable, like the candidates. */
  defaultName: string;
  candidates: ExportCandidate[];
}

export interface TarnpackExportOptions {
  name: string;
  /** The pack's own. */
  version?: string;
  /** Replaces the instance's icon. */
  icon?: string;
  selectedPaths: string[];
}

/**
 * `skipped`: chosen files that are missing. `withheld`: names of files that players must download
 * themselves when they import the pack. `error`: an `ExportBlockReason`, "canceled" or a text.
 * `code`: the error code, such as "ENOSPC", or "FILE_NAME": then `error` names a file because of which
 * every import would refuse the pack.
 */
export type ExportResult = { skipped: string[]; withheld?: string[] } & SuccessResult<
  { path: string },
  { code?: string | undefined }
>;
