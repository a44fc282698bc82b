import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { Writable } from 'node:stream';
import { assertSafeArchivePath } from './safe-paths.ts';
import { ZipArchive, type ZipSource } from './zip-archive.ts';
import type { ZipRecord } from './zip-directory.ts';

export interface ZipEntryInfo {
  fileName: string;
  isDirectory: boolean;
  uncompressedSize: number;
}

export interface ZipEntry extends ZipEntryInfo {
  /** Empty for a folder. */
  data: Buffer;
}

/** A file up to this size is read as a whole when all of its entries are wanted. */
const IN_MEMORY_BYTES = 64 * 1024 * 1024;
/** The checksum of a larger entry is computed piece by piece. */
const AT_ONCE_BYTES = 1024 * 1024;

/** What an archive holds, from its directory alone. Fails on an unsafe name, such as `../file`. */
export async function listZipEntries(file: string): Promise<ZipEntryInfo[]> {
  await using archive = await ZipArchive.open(file);
  return archive.entries.map((entry) => {
    assertSafeArchivePath(entry.storedName);
    return infoOf(entry);
  });
}

/**
 * Every entry with its bytes, by name. Of equal names the first counts. Fails when the entries have more
 * than `maxBytes` together.
 */
export async function readAllZipEntries(
  source: ZipSource,
  { maxBytes = Infinity }: { maxBytes?: number } = {},
): Promise<Map<string, ZipEntry>> {
  await using archive = await ZipArchive.open(await loadZip(source));
  const bytes = archive.entries.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0);
  if (bytes > maxBytes) throw new Error('The archive is too large to be read at once');
  const entries = new Map<string, ZipEntry>();
  for (const entry of archive.entries) {
    if (entries.has(entry.name)) continue;
    const data = await archive.read(entry);
    entries.set(entry.name, { ...infoOf(entry), uncompressedSize: data.length, data });
  }
  return entries;
}

/** The bytes of the named files. Those that are missing or larger than `maxBytes` are left out. */
export async function readZipEntries(
  source: ZipSource,
  names: readonly string[],
  { maxBytes = Infinity }: { maxBytes?: number } = {},
): Promise<Map<string, Buffer>> {
  const found = new Map<string, Buffer>();
  if (names.length === 0) return found;
  await using archive = await ZipArchive.open(source);
  const wanted = new Set(names);
  for (const entry of archive.entries) {
    if (entry.isDirectory || !wanted.delete(entry.name)) continue;
    if (entry.uncompressedSize <= maxBytes) found.set(entry.name, await archive.read(entry));
    if (wanted.size === 0) break;
  }
  return found;
}

export async function readZipEntry(
  source: ZipSource,
  name: string,
  options?: { maxBytes?: number },
): Promise<Buffer | undefined> {
  return (await readZipEntries(source, [name], options)).get(name);
}

/** The SHA-1 of an entry of any size, in lower-case hex. */
export async function sha1ZipEntry(file: string, name: string): Promise<string> {
  await using archive = await ZipArchive.open(file);
  const entry = archive.find(name);
  if (!entry) throw new Error(`The archive has no ${name}`);
  const hash = createHash('sha1').setEncoding('hex');
  await archive.pipe(entry, hash);
  return hash.read() as string;
}

/** Whether a file has the directory of a ZIP archive. The entries themselves aren't read. */
export async function hasZipDirectory(file: string): Promise<boolean> {
  try {
    await using _ = await ZipArchive.open(file);
    return true;
  } catch {
    return false;
  }
}

/**
 * Whether each entry of a file unpacks to what its checksum says. Comparing lengths isn't enough:
 * damaged bytes often unpack to the right length.
 */
export async function isWholeZip(file: string): Promise<boolean> {
  try {
    await using archive = await ZipArchive.open(await loadZip(file));
    for (const entry of archive.entries) {
      if (entry.isDirectory) continue;
      // A stream for each of thousands of small entries would take half a minute.
      if (entry.uncompressedSize <= AT_ONCE_BYTES) await archive.readChecked(entry);
      else await archive.pipe(entry, new Writable({ write: (_chunk, _encoding, done) => done() }));
    }
    return true;
  } catch {
    return false;
  }
}

/** The bytes of an archive that fits into memory; a larger one stays a path. */
async function loadZip(source: ZipSource): Promise<ZipSource> {
  if (typeof source !== 'string') return source;
  return (await stat(source)).size <= IN_MEMORY_BYTES ? readFile(source) : source;
}

function infoOf({ name, isDirectory, uncompressedSize }: ZipRecord): ZipEntryInfo {
  return { fileName: name, isDirectory, uncompressedSize };
}
