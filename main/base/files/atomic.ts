import { closeSync, fchmodSync, fsyncSync, mkdirSync, openSync, writeSync } from 'node:fs';
import path from 'node:path';
import { platformInfo } from '../platform-info.ts';
import { removeFileSync, renameFileSync } from './held-files.ts';

/** The suffix of an unfinished file's name. The file lies beside the one that it will replace. */
export const TEMP_SUFFIX = '.tmp';

export interface WriteOptions {
  /** Permissions of the file, such as 0o600 for what only its owner may read. */
  mode?: number;
  /** Runs when the new content is safely on disk, just before it takes the target's place. */
  beforeReplace?: () => void;
}

/** Replaces a file's text as a whole: even after a crash, it is either the old or the new text. */
export function writeTextAtomic(file: string, text: string, options: WriteOptions = {}): void {
  writeBytesAtomic(file, Buffer.from(text), options);
}

export function writeBytesAtomic(
  file: string,
  bytes: Uint8Array,
  options: WriteOptions = {},
): void {
  const temporary = file + TEMP_SUFFIX;
  mkdirSync(path.dirname(file), { recursive: true });
  try {
    writeFlushed(temporary, bytes, options.mode);
    options.beforeReplace?.();
    renameFileSync(temporary, file);
  } catch (error) {
    removeFileSync(temporary);
    throw error;
  }
}

export function writeJsonAtomic(file: string, value: unknown, options: WriteOptions = {}): void {
  writeTextAtomic(file, JSON.stringify(value, null, 2), options);
}

function writeFlushed(file: string, bytes: Uint8Array, mode: number | undefined): void {
  const fd = openSync(file, 'w', mode);
  try {
    // A file left by a crash keeps its old permissions when it is opened again.
    if (mode !== undefined && !platformInfo.isWindows) fchmodSync(fd, mode);
    let written = 0;
    while (written < bytes.length) written += writeSync(fd, bytes, written);
    fsyncSync(fd);
  } finally {
    closeSync(fd);
  }
}
