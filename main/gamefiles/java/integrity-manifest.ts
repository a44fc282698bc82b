import { existsSync, readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { JavaVerifyResult } from '../../../bridge/records/java.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { sha1File } from '../../base/files/hash.ts';
import { statusOf } from '../../base/files/status.ts';
import { sameSizeAndMtime, type FileFacts } from '../../base/files/versioned-cache.ts';
import { listFilesRecursive } from '../../base/files/walk.ts';
import { listedFiles, type RuntimeFileManifest } from './file-manifest.ts';
import { REPLACED_JAVA } from './runtime-folders.ts';

const HEADER = '# v1';
const SEPARATOR = ' /#// ';

/**
 * A file as it was when its hash was computed. While size and time stay as noted, it need not be
 * read again.
 */
export interface CheckedFile extends FileFacts {
  sha1: string;
}

export interface IntegrityResult extends JavaVerifyResult {
  /** By path; every file that was found sound. */
  freshEntries: Map<string, CheckedFile>;
  /** Whether any file had to be read: `freshEntries` is then worth storing. */
  changed: boolean;
}

interface Entry {
  sha1: string;
  fingerprint?: FileFacts;
}

/** Whether the list of a runtime's files exists in today's form. */
export function isCurrentManifest(file: string): boolean {
  try {
    return readFileSync(file, 'utf8').split('\n', 1)[0]!.trim() === HEADER;
  } catch {
    // A missing list counts as an old one: both are written anew.
    return false;
  }
}

/** Writes the list with the hashes that the runtime's publisher gives. */
export function writeRemoteManifest(file: string, manifest: RuntimeFileManifest): void {
  writeLines(
    file,
    listedFiles(manifest).map(({ path, raw }) => path + SEPARATOR + raw.sha1.toLowerCase()),
  );
}

export async function writeManifestFromDisk(file: string, folder: string): Promise<void> {
  const entries = new Map<string, CheckedFile>();
  for (const name of await listRuntimeFiles(folder)) {
    const source = fileBehind(folder, name);
    const { size, mtimeMs } = await stat(source);
    entries.set(name, { sha1: await sha1File(source), size, mtimeMs });
  }
  writeManifestWithFingerprints(file, entries);
}

export function writeManifestWithFingerprints(
  file: string,
  entries: ReadonlyMap<string, CheckedFile>,
): void {
  writeLines(
    file,
    Array.from(
      entries,
      ([name, { sha1, size, mtimeMs }]) => `${name}${SEPARATOR}${sha1} ${size} ${mtimeMs}`,
    ),
  );
}

/** Compares a runtime's folder with its manifest. Fails when the signal stops it. */
export async function verifyManifest(
  folder: string,
  file: string,
  { useFingerprints = false, signal }: { useFingerprints?: boolean; signal?: AbortSignal } = {},
): Promise<IntegrityResult> {
  const result: IntegrityResult = {
    valid: false,
    missing: [],
    mismatched: [],
    extra: [],
    freshEntries: new Map(),
    changed: false,
  };
  if (!existsSync(file)) return { ...result, error: 'Manifest file not found' };
  const entries = readManifest(file);

  const toHash: [string, Entry][] = [];
  const query = async (name: string, entry: Entry): Promise<void> => {
    signal?.throwIfAborted();
    const facts = await statusOf(fileBehind(folder, name));
    if (!facts) {
      result.missing.push(name);
      return;
    }
    const { size, mtimeMs } = facts;
    const { fingerprint } = entry;
    if (useFingerprints && fingerprint && sameSizeAndMtime(fingerprint, facts)) {
      result.freshEntries.set(name, { sha1: entry.sha1, size, mtimeMs });
    } else {
      toHash.push([name, entry]);
    }
  };
  const [present] = await Promise.all([
    listRuntimeFiles(folder),
    ...Array.from(entries, ([name, entry]) => query(name, entry)),
  ]);

  for (const [name, { sha1 }] of toHash) {
    signal?.throwIfAborted();
    result.changed = true;
    const checked = await checkFile(fileBehind(folder, name));
    if (checked?.sha1 === sha1) result.freshEntries.set(name, checked);
    else result.mismatched.push(name);
  }

  result.extra = present.filter((name) => !entries.has(name));
  result.valid = [result.missing, result.mismatched, result.extra].every(({ length }) => !length);
  return result;
}

function writeLines(file: string, lines: string[]): void {
  writeTextAtomic(file, `${[HEADER, ...lines].join('\n')}\n`);
}

function readManifest(file: string): Map<string, Entry> {
  const entries = new Map<string, Entry>();
  for (const line of readFileSync(file, 'utf8').split('\n')) {
    const at = line.indexOf(SEPARATOR);
    if (at < 0) continue;
    const [sha1, ...fingerprint] = line
      .slice(at + SEPARATOR.length)
      .trim()
      .split(' ');
    if (!sha1) continue;
    const [size, mtimeMs] = fingerprint.map((text) => (text === '' ? NaN : Number(text)));
    const isKnown = Number.isFinite(size) && Number.isFinite(mtimeMs);
    entries.set(line.slice(0, at), {
      sha1,
      ...(isKnown && { fingerprint: { size: size!, mtimeMs: mtimeMs! } }),
    });
  }
  return entries;
}

async function checkFile(file: string): Promise<CheckedFile | undefined> {
  try {
    const { size, mtimeMs } = await stat(file);
    return { sha1: await sha1File(file), size, mtimeMs };
  } catch {
    // A file that can't be read can't be run either: it counts as damaged.
    return undefined;
  }
}

/** While the graphics-card wrapper stands in for `javaw.exe`, the real one lies beside it. */
function fileBehind(folder: string, name: string): string {
  const file = path.join(folder, name);
  if (path.basename(name) !== 'javaw.exe') return file;
  const isReplaced = existsSync(path.join(folder, 'bin', REPLACED_JAVA));
  return isReplaced ? path.join(path.dirname(file), REPLACED_JAVA) : file;
}

async function listRuntimeFiles(folder: string): Promise<string[]> {
  const files = await listFilesRecursive(folder);
  return files.filter(
    (name) => name !== '.sha1' && !path.posix.basename(name).startsWith('javaw.exe.'),
  );
}
