import { createWriteStream } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { createFolderOnce } from './create-folder.ts';
import { ensureFreeSpace } from './disk-space.ts';
import { replaceFile } from './replace-file.ts';
import { assertSafeArchivePath } from './safe-paths.ts';
import { ZipArchive } from './zip-archive.ts';
import type { ZipRecord } from './zip-directory.ts';

/** Up to this size a file is unpacked in memory and written at once. */
const AT_ONCE_BYTES = 1024 * 1024;
const WRITERS = 16;

/** Returns the path that an entry gets below the folder, or undefined to leave the entry out. */
export type PlaceEntry = (name: string) => string | undefined;

/** Unpacks one entry to a path. A file that is already there is replaced, unless it is equal. */
export async function extractZipEntry(
  archive: ZipArchive,
  entry: ZipRecord,
  file: string,
): Promise<void> {
  const bytes = await archive.read(entry);
  const present = await readFile(file).catch(() => undefined);
  if (present?.equals(bytes)) return;
  await mkdir(path.dirname(file), { recursive: true });
  await replaceFile(file, (temporary) => writeFile(temporary, bytes, { flush: true }));
}

/**
 * Unpacks an archive below a folder, over what is there. Fails at an entry that could lead out of
 * the folder, even if `placeOf` leaves that entry out. Once aborted, it begins no further entry.
 */
export async function extractZip(
  file: string,
  folder: string,
  placeOf: PlaceEntry = (name) => name,
  signal?: AbortSignal,
): Promise<void> {
  await using archive = await ZipArchive.open(file);
  const createFolder = createFolderOnce();
  await createFolder(folder);
  // A small archive can unpack to more than the disk holds, and a full disk troubles all programs.
  const wanted = archive.entries.filter(({ name }) => placeOf(name) !== undefined);
  const bytes = wanted.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0);
  await ensureFreeSpace(folder, bytes);

  const write = async (entry: ZipRecord, place: string): Promise<void> => {
    const target = path.join(folder, place);
    if (entry.isDirectory) return createFolder(target);
    await createFolder(path.dirname(target));
    if (Math.max(entry.uncompressedSize, entry.compressedSize) > AT_ONCE_BYTES) {
      await archive.pipe(entry, createWriteStream(target));
    } else {
      await writeFile(target, await archive.readChecked(entry));
    }
  };

  const remaining = archive.entries.values();
  const writes = new Map<string, Promise<void>>();
  const failures: unknown[] = [];
  const writeRemaining = async (): Promise<void> => {
    for (const entry of remaining) {
      if (failures.length > 0) return;
      try {
        signal?.throwIfAborted();
        assertSafeArchivePath(entry.storedName);
        const place = placeOf(entry.name);
        if (place === undefined) continue;
        // Two entries with the same path must not be written at the same time.
        const key = place.toLowerCase();
        const writing = (writes.get(key) ?? Promise.resolve()).then(() => write(entry, place));
        writes.set(key, writing);
        await writing;
      } catch (error) {
        failures.push(error);
      }
    }
  };
  await Promise.all(Array.from({ length: WRITERS }, writeRemaining));
  if (failures.length > 0) throw failures[0];
}
