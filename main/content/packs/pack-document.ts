import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { toForwardSlashes } from '../../base/files/safe-paths.ts';
import type { ZipSource } from '../../base/files/zip-archive.ts';
import { readZipEntry } from '../../base/files/zip-read.ts';
import { withoutGameVersion } from '../../gamefiles/versions/loader-build.ts';

/** Without this limit, a document from a small archive could fill the whole memory. */
export const MAX_DOCUMENT_BYTES = 16 * 1024 * 1024;

/** Longer texts are cut: a window that had to show millions of letters would hang. */
export const MAX_TEXT_LENGTH = 2000;

/** The document that describes a pack; undefined when the archive has none of that name. */
export async function readPackDocument(
  file: ZipSource,
  name: string,
): Promise<Record<string, unknown> | undefined> {
  const bytes = await readZipEntry(file, name, { maxBytes: MAX_DOCUMENT_BYTES });
  if (!bytes) return undefined;
  // Some programs put a byte order mark in front, which the decoder drops.
  const document: unknown = JSON.parse(new TextDecoder().decode(bytes));
  if (!isJsonObject(document)) throw new Error(`Invalid ${name}`);
  const fields = Object.entries(document).map(([key, value]) => [
    key,
    typeof value === 'string' ? value.slice(0, MAX_TEXT_LENGTH) : value,
  ]);
  return Object.fromEntries(fields) as Record<string, unknown>;
}

export interface PackLoader {
  name: string;
  version: string;
}

/** Returns a loader by its usual name and version, since packs write both in several ways. */
export function packLoader(name: string, version: string, gameVersion: string): PackLoader {
  return {
    name: name.toLowerCase() === 'neo-forge' ? 'neoforge' : name,
    version: withoutGameVersion(version, gameVersion),
  };
}

export interface PackFileState {
  /** Relative to the instance folder, with "/" and without ".disabled". */
  path: string;
  enabled: boolean;
}

/** A path that ends in ".disabled" is switched off, whatever else the pack says. */
export function packFileState(path: string, { enabled }: { enabled: boolean }): PackFileState {
  const filePath = toForwardSlashes(path).replace(/\/$/, '');
  return { path: pathWhen(true, filePath), enabled: enabled && !isSwitchedOff(filePath) };
}
