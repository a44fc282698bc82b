import { createWriteStream } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { createFolderOnce } from './create-folder.ts';
import { assertSafeArchivePath } from './safe-paths.ts';
import { ZipArchive } from './zip-archive.ts';
import type { ZipRecord } from './zip-directory.ts';

/** Up to this size a file is unpacked in memory and written at once. */
const AT_ONCE_BYTES = 1024 * 1024;
const WRITERS = 16;

/**
 * Unpacks an archive below a folder, over what is there. The first name that could leave the
 * folder ends it, also when the filter would skip that entry.
 */
export async function extractZip(
  file: string,
  folder: string,
  filter: (name: string) => boolean = () => true,
): Promise<void> {
  await using archive = await ZipArchive.open(file);
  const createFolder = createFolderOnce();
  await createFolder(folder);

  const write = async (entry: ZipRecord): Promise<void> => {
    const target = path.join(folder, entry.name);
    if (entry.isDirectory) return createFolder(target);
    await createFolder(path.dirname(target));
    if (Math.max(entry.uncompressedSize, entry.compressedSize) > AT_ONCE_BYTES) {
      await archive.pipe(entry, createWriteStream(target));
    } else {
      await writeFile(target, await archive.read(entry));
    }
  };

  const remaining = archive.entries.values();
  const writes = new Map<string, Promise<void>>();
  const failures: unknown[] = [];
  const writeRemaining = async (): Promise<void> => {
    for (const entry of remaining) {
      if (failures.length > 0) return;
      try {
        assertSafeArchivePath(entry.storedName);
        if (!filter(entry.name)) continue;
        // A name that comes twice must not be written by two at the same time.
        const key = entry.name.toLowerCase();
        const writing = (writes.get(key) ?? Promise.resolve()).then(() => write(entry));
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
