import { readFileSync } from 'node:fs';
import path from 'node:path';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';

/** Where the data folder lies. The record lies outside of it, in the launcher's own folder. */
export interface BootConfig {
  /** Without it the data lies in the default folder. */
  dataDir?: string | undefined;
  /** Where the data still lies: the next start moves it from there. */
  prevDataDir?: string | undefined;
  /** The data folder has its mark: one without it is not that folder. */
  isMarked?: boolean | undefined;
}

/** Empty when the data folder was never moved. */
export function readBootConfig(file: string): BootConfig {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (!isJsonObject(stored)) return {};
    return {
      dataDir: folderOf(stored.dataDir),
      prevDataDir: folderOf(stored.prevDataDir),
      isMarked: stored.isMarked === true || undefined,
    };
  } catch {
    return {};
  }
}

export function writeBootConfig(file: string, config: BootConfig): void {
  writeJsonAtomic(file, config);
}

function folderOf(value: unknown): string | undefined {
  return typeof value === 'string' && path.isAbsolute(value) ? value : undefined;
}
