import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { damagedPath } from '../../base/files/keep-damaged.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Version/Cache');

// Two writers of the same file would use the same temporary file.
const oneAtATime = createLimiter(1);

/** Stores a copy of fetched data. A failure is only logged: the data can be fetched again. */
export async function storeJson(file: string, value: unknown): Promise<void> {
  try {
    await writeJson(file, value);
  } catch (error) {
    log.warn(`Failed to cache JSON at ${file}:`, errorMessage(error));
  }
}

/** If writing fails, the old file stays as it was. */
export async function writeJson(file: string, value: unknown): Promise<void> {
  await oneAtATime(async () => {
    await mkdir(path.dirname(file), { recursive: true });
    await replaceFile(file, (temporary) =>
      writeFile(temporary, toStoredText(value), { flush: true }),
    );
  });
}

/** The text that `writeJson` writes for a value. */
export function toStoredText(value: unknown): string {
  return JSON.stringify(value, null, 2);
}

/**
 * Returns the stored copy if it is usable. An unusable file is renamed, so that it isn't read again.
 * It isn't deleted, because the player may have written it himself.
 */
export async function readStoredJson<T>(
  file: string,
  isUsable: (value: unknown) => value is T,
): Promise<T | undefined> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch {
    // Usually, nothing has been stored yet.
    return undefined;
  }
  try {
    const value: unknown = JSON.parse(text);
    if (isUsable(value)) return value;
    log.warn(`Invalid JSON cache shape at ${file}, putting it aside`);
  } catch (error) {
    log.warn(`Corrupt JSON cache at ${file}, putting it aside:`, errorMessage(error));
  }
  await renameFile(file, damagedPath(file)).catch((error: unknown) => {
    log.warn(`Failed to put ${file} aside:`, errorMessage(error));
  });
  return undefined;
}
