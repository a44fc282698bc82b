import { existsSync } from 'node:fs';
import path from 'node:path';
import {
  backupPath,
  forgetFormerContent,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';

/** Where the data folder lies. The record lies outside of it, in the launcher's own folder. */
export interface BootConfig {
  /** Without it the data lies in the default folder. */
  dataDir?: string | undefined;
  /** Where the data still lies: the next start moves it from there. */
  prevDataDir?: string | undefined;
  /** All data was copied to the new folder, and what is left in the former one can be deleted. */
  hasArrived?: boolean | undefined;
  /** `dataDir` was marked as the data folder. If it is empty later, its drive must be missing. */
  isMarked?: boolean | undefined;
}

/** Empty when the data folder was never moved. */
export function readBootConfig(file: string): BootConfig {
  const stored = readJsonWithBackup(file, isJsonObject)?.data ?? {};
  return {
    dataDir: folderOf(stored.dataDir),
    prevDataDir: folderOf(stored.prevDataDir),
    hasArrived: stored.hasArrived === true || undefined,
    isMarked: stored.isMarked === true || undefined,
  };
}

export function writeBootConfig(file: string, config: BootConfig): void {
  writeJsonWithBackup(file, config);
  // Renews the backup too: its earlier content would name another folder.
  forgetFormerContent(file);
}

/** False if the file was written by an earlier version of the launcher, which kept no backup. */
export function hasBootBackup(file: string): boolean {
  return existsSync(backupPath(file));
}

function folderOf(value: unknown): string | undefined {
  return typeof value === 'string' && path.isAbsolute(value) ? value : undefined;
}
