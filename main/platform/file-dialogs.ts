import { statSync } from 'node:fs';
import path from 'node:path';
import type { FileFilter } from './platform.ts';

/** What every system's dialog for files needs to know. */
export interface FileDialogRequest {
  kind: 'files' | 'folder' | 'save';
  title: string;
  /** The folder that the dialog shows first. */
  folder: string | undefined;
  /** The file that is preselected, or the proposed name. */
  name: string | undefined;
  filters: FileFilter[];
  multiple: boolean;
}

/** Returns the chosen paths; none when the user cancelled. Throws if no dialog can be shown. */
export type ShowFileDialog = (request: FileDialogRequest) => Promise<string[]>;

/** A default path names a folder, or a file in one. */
export function splitDefaultPath(
  target: string | undefined,
): Pick<FileDialogRequest, 'folder' | 'name'> {
  if (!target) return { folder: undefined, name: undefined };
  if (isFolder(target)) return { folder: target, name: undefined };
  const folder = path.dirname(target);
  return { folder: isFolder(folder) ? folder : undefined, name: path.basename(target) };
}

function isFolder(target: string): boolean {
  return (
    path.isAbsolute(target) && (statSync(target, { throwIfNoEntry: false })?.isDirectory() ?? false)
  );
}

/**
 * Returns the type of file that a name's ending stands for. Windows completes a name that the user
 * types without an ending only if the dialog names a type.
 */
export function typeOfName(name = ''): FileFilter[] {
  const extension = path.extname(name).slice(1);
  return extension ? [{ name: `*.${extension}`, extensions: [extension] }] : [];
}

export function patternsOf({ extensions }: FileFilter): string[] {
  return extensions.map((extension) => `*.${extension}`.replace('*.*', '*'));
}
