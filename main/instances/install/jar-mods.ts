import { rm } from 'node:fs/promises';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import type { ZipSource } from '../../base/files/zip-archive.ts';
import { readAllZipEntries } from '../../base/files/zip-read.ts';
import { writeZip, type ZipWriteEntry } from '../../base/files/zip-write.ts';
import { createLogger } from '../../base/log.ts';
import { VERSIONS_DIR } from '../../core/paths.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import { normalizeJarModFiles } from '../../gamefiles/versions/version-resolver.ts';

const log = createLogger('Version/JarMod');

/** A jar with more entries would need the ZIP64 format, which old versions of Java can't read. */
const MAX_ENTRIES = 65_535;

/** Ten times the game's size. Without a limit, a small archive could fill the memory. */
const MAX_BYTES = 1024 ** 3;

/** Builds the client's jar from the game's own jar and the jar mods that are laid over it. */
export async function applyJarMods({ jar, jarMods }: ResolvedVersion): Promise<void> {
  if (!jarMods) return;
  const inVersion = (...names: string[]): string => safeJoinInside(VERSIONS_DIR, jar, ...names);
  const base = inVersion(`${jar}.base.jar`);
  const mods = normalizeJarModFiles(jarMods).map(({ file }) => inVersion('jarmods', file));
  await writeZip(await mergeJarMods(base, mods), clientJarPath(jar));
  await rm(base, { force: true });
}

/** If entries have the same name, the last one takes the place of the first. */
async function mergeJarMods(base: ZipSource, mods: readonly ZipSource[]): Promise<ZipWriteEntry[]> {
  const merged = new Map<string, ZipWriteEntry>();
  let maxBytes = MAX_BYTES;
  for (const source of [base, ...mods]) {
    for (const [name, { isDirectory, data }] of await readAllZipEntries(source, { maxBytes })) {
      maxBytes -= data.length;
      // With the signatures in META-INF, Java would refuse classes that the mods have changed.
      if (source === base && name.includes('META-INF/')) continue;
      merged.set(
        name,
        isDirectory ? { kind: 'folder', dest: name } : { kind: 'data', data, dest: name },
      );
    }
  }
  if (merged.size > MAX_ENTRIES) {
    throw new Error(
      `Jar-mod merge produced ${merged.size} entries, exceeding the zip limit of ${MAX_ENTRIES}`,
    );
  }
  log.info(`Merged ${mods.length} jar mod(s) into base jar (${merged.size} entries)`);
  return [...merged.values()];
}
