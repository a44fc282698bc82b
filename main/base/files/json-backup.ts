import { chmodSync, copyFileSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { errorCode, errorMessage } from '../errors.ts';
import { createLogger } from '../log.ts';
import { writeJsonAtomic } from './atomic.ts';
import { removeFileSync, retryWhileHeldSync } from './held-files.ts';
import { damagedPath, keepDamaged } from './keep-damaged.ts';

const log = createLogger('Files');

export interface JsonReadResult<T> {
  data: T;
  source: 'live' | 'backup';
  /** What was wrong with the live file, when the backup had to serve. */
  liveState?: 'missing' | 'unreadable' | 'damaged' | 'invalid';
}

/** Where the previous good copy of a file lies. */
export function backupPath(file: string): string {
  return `${file}.bak`;
}

/**
 * Writes a value as JSON and keeps the file's old content as the backup. A damaged live file is put
 * aside instead, so that it doesn't replace the good copy in the backup.
 */
export function writeJsonWithBackup(
  file: string,
  value: unknown,
  options: { mode?: number } = {},
): void {
  writeJsonAtomic(file, value, { ...options, beforeReplace: () => keepBackup(file, options.mode) });
}

/** Returns the first of the live file and its backup that parses and passes `validate`. */
export function readJsonWithBackup<T>(
  file: string,
  validate: (value: unknown) => value is T,
): JsonReadResult<T> | undefined {
  const live = readJson(file);
  if (live.state === 'read' && validate(live.value)) return { data: live.value, source: 'live' };
  const backup = readJson(backupPath(file));
  if (backup.state !== 'read' || !validate(backup.value)) return undefined;
  const liveState = live.state === 'read' ? 'invalid' : live.state;
  return { data: backup.value, source: 'backup', liveState };
}

/** Deletes a file's damaged copies, and replaces its backup by a copy of the present content. */
export function forgetFormerContent(file: string): void {
  const backup = backupPath(file);
  for (const former of [damagedPath(file), damagedPath(backup), backup]) {
    retryWhileHeldSync(() => removeFileSync(former));
  }
  copyToBackup(file, statSync(file).mode);
}

export function isJsonObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function keepBackup(file: string, mode: number | undefined): void {
  const { state } = readJson(file);
  if (state === 'missing') return;
  if (state !== 'read') {
    log.warn(`Kept ${path.basename(file)}, which can't be read, as ${keepDamaged(file)}`);
    return;
  }
  copyToBackup(file, mode);
}

function copyToBackup(file: string, mode: number | undefined): void {
  try {
    retryWhileHeldSync(() => copyFileSync(file, backupPath(file)));
    if (mode !== undefined) chmodSync(backupPath(file), mode);
  } catch (error) {
    // The new content matters more than the copy of the old one.
    log.warn(`Failed to back up ${path.basename(file)}:`, errorMessage(error));
  }
}

type JsonRead = { state: 'read'; value: unknown } | { state: 'missing' | 'unreadable' | 'damaged' };

function readJson(file: string): JsonRead {
  let text: string;
  try {
    text = retryWhileHeldSync(() => readFileSync(file, 'utf8'));
  } catch (error) {
    return { state: errorCode(error) === 'ENOENT' ? 'missing' : 'unreadable' };
  }
  try {
    return { state: 'read', value: JSON.parse(text) };
  } catch {
    return { state: 'damaged' };
  }
}
