import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { damagedPath } from '../../base/files/keep-damaged.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Version/Cache');

// Two writers of one file would meet in its temporary file.
const oneAtATime = createLimiter(1);

/** Keeps a copy of something fetched. Without it the network is needed next time, nothing worse. */
export async function storeJson(file: string, value: unknown): Promise<void> {
  try {
    await writeJson(file, value);
  } catch (error) {
    log.warn(`Failed to cache JSON at ${file}:`, errorMessage(error));
  }
}

/** Replaces a file as a whole. */
export async function writeJson(file: string, value: unknown): Promise<void> {
  await oneAtATime(async () => {
    await mkdir(path.dirname(file), { recursive: true });
    await replaceFile(file, (temporary) =>
      writeFile(temporary, toStoredText(value), { flush: true }),
    );
  });
}

/** What the file of a value holds. */
export function toStoredText(value: unknown): string {
  return JSON.stringify(value, null, 2);
}

/**
 * The copy, when it is usable. If not, it gets another name, so that it can't fail a second time: the
 * player may have written it himself.
 */
export async function readStoredJson<T>(
  file: string,
  isUsable: (value: unknown) => value is T,
): Promise<T | undefined> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch {
    // Mostly because nothing was ever stored.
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
