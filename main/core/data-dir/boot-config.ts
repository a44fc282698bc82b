import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import {
  forgetFormerContent,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('DataDir');

/**
 * Where the data folder lies, and how far a move has come. This record decides that, not what the
 * folders look like: a drive may be missing. It lies in the launcher's own folder, which never moves.
 */
export interface BootConfig {
  /** Without it the data lies in the default folder. */
  dataDir?: string | undefined;
  /** Where the data lay before. Without `hasArrived` it is still there: the next start moves it. */
  prevDataDir?: string | undefined;
  /** All data is in its place in the new folder. What is left in `prevDataDir` can be deleted. */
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

/** Fails only if the record is still the old one: callers then take back what they did. */
export function writeBootConfig(file: string, config: BootConfig): void {
  writeJsonWithBackup(file, config);
  try {
    // Renews the backup too: its earlier content would name another folder.
    forgetFormerContent(file);
  } catch (error) {
    log.warn(`The backup of ${file} is out of date:`, errorMessage(error));
  }
}

function folderOf(value: unknown): string | undefined {
  return typeof value === 'string' && path.isAbsolute(value) ? value : undefined;
}
