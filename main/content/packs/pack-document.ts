import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import { readZipEntry } from '../../base/files/zip-read.ts';

/** A small archive can hold a document that would take minutes to read, and all memory. */
export const MAX_DOCUMENT_BYTES = 16 * 1024 * 1024;

/** For names and the like. A window that shows millions of letters is busy with nothing else. */
export const MAX_TEXT_LENGTH = 2000;

/** The document that describes a pack; undefined when the archive has none of that name. */
export async function readPackDocument(
  file: string,
  name: string,
): Promise<Record<string, unknown> | undefined> {
  const bytes = await readZipEntry(file, name, { maxBytes: MAX_DOCUMENT_BYTES });
  if (!bytes) return undefined;
  // Some writers put a byte order mark there, which the decoder takes off.
  const document: unknown = JSON.parse(new TextDecoder().decode(bytes));
  if (!isJsonObject(document)) throw new Error(`Invalid ${name}`);
  const fields = Object.entries(document).map(([key, value]) => [
    key,
    typeof value === 'string' ? value.slice(0, MAX_TEXT_LENGTH) : value,
  ]);
  return Object.fromEntries(fields) as Record<string, unknown>;
}

/** A file as a pack names it. */
export interface PackFileState {
  /** Relative to the instance folder, with "/", as it is called when it is switched on. */
  path: string;
  /** Whether the game is to load it. */
  enabled: boolean;
}

/** A path that ends in ".disabled" is switched off, whatever else the pack says. */
export function packFileState(path: string, { enabled }: { enabled: boolean }): PackFileState {
  const filePath = toForwardSlashes(path).replace(/\/$/, '');
  return { path: pathWhen(true, filePath), enabled: enabled && !isSwitchedOff(filePath) };
}
