import { existsSync, statSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { JarModFile, VersionJson } from '../../../bridge/records/version-json.ts';
import type { VersionEntry } from '../../../bridge/records/versions.ts';
import { ensureFreeSpace } from '../../base/files/disk-space.ts';
import { sha1File } from '../../base/files/hash.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { isPlainName, isReservedWindowsName } from '../../base/files/names.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLimiter } from '../../base/limiter.ts';
import { DATA_DIR } from '../../core/paths.ts';
import { libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { ownPlaces } from '../../gamefiles/versions/brought-versions.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { clientJarPath, LOCAL_VERSION_SCHEME } from '../../gamefiles/versions/version-folders.ts';
import type { MmcPack } from './mmc-pack.ts';
import {
  collectMmcPatches,
  mergeMmcComponentPatches,
  type MmcLauncherFolders,
} from './mmc-patches.ts';
import { buildMmcVersionJson, mmcVersionId } from './mmc-version.ts';
import { isPlayed, isSameVersion } from './present-versions.ts';

export interface MmcReconstruction extends MmcLauncherFolders {
  instanceDir: string;
  pack: MmcPack;
  mcVersion: string;
}

/** The folder for jar mods, in the other launcher's instances and in this launcher's versions. */
const JAR_MODS = 'jarmods';

/** Two imports must not take the same id for different versions. */
const oneAtATime = createLimiter(1);

/**
 * Makes a version for this launcher out of one that only MultiMC or Prism Launcher can describe: a
 * custom client, or archives that are laid over the game's own jar.
 */
export async function reconstructMmcVersion(wanted: MmcReconstruction): Promise<VersionEntry> {
  const { pack, mcVersion, instanceDir, librariesDir } = wanted;
  const patches = await collectMmcPatches(pack, wanted);
  const merged = mergeMmcComponentPatches(patches);
  const id = mmcVersionId(pack, { mcVersion, patches });
  const version = await buildMmcVersionJson(merged, { id, mcVersion });

  const jarMods = findJarMods(merged.jarModFiles, path.join(instanceDir, JAR_MODS));
  const libraryDirs = [
    path.join(instanceDir, 'libraries'),
    ...(librariesDir ? [librariesDir] : []),
  ];
  const libraries = findLocalLibraries(merged.localLibraries, libraryDirs);
  const stored = await oneAtATime(() => store(version, { jarMods, libraries }));
  const { type = 'custom', time = '', releaseTime = '' } = stored;
  return { id: stored.id, type, url: LOCAL_VERSION_SCHEME + stored.id, time, releaseTime };
}

/** Where the files lie that the pack brings along. The rest is downloaded. */
interface BroughtFiles {
  /** By name. */
  jarMods: ReadonlyMap<string, string>;
  /** By their paths in a libraries folder. */
  libraries: ReadonlyMap<string, string>;
}

function findJarMods(files: readonly JarModFile[], folder: string): BroughtFiles['jarMods'] {
  const unsafe = files.find(({ file }) => !isPlainName(file) || isReservedWindowsName(file));
  if (unsafe) throw new Error(`Unsafe jar-mod filename in pack: ${unsafe.file}`);
  const jarMods = new Map<string, string>();
  for (const { file } of files.filter(({ url }) => !url)) {
    const source = path.join(folder, file);
    if (!existsSync(source)) throw new Error(`Jar mod missing from pack: ${file}`);
    jarMods.set(file, source);
  }
  return jarMods;
}

function findLocalLibraries(
  names: readonly string[],
  folders: readonly string[],
): BroughtFiles['libraries'] {
  const libraries = new Map<string, string>();
  for (const name of names) {
    const relative = mavenPath(name);
    const source = folders
      .flatMap((folder) =>
        [path.posix.basename(relative), relative].map((each) => safeJoinInside(folder, each)),
      )
      .find((file) => existsSync(file));
    if (!source) throw new Error(`A required library is missing from the pack: ${name}`);
    libraries.set(relative, source);
  }
  return libraries;
}

/** Adds a number to the id if a different version has it. Reuses an identical stored version. */
async function store(version: VersionJson, files: BroughtFiles): Promise<VersionJson> {
  for (let number = 1; ; number++) {
    const id = number === 1 ? version.id : `${version.id}-${number}`;
    const candidate = { ...version, id, jar: id };
    const present = await getVersionCache().readStoredVersion(id);
    // An id isn't free while an instance plays its version, even if the version's description is lost.
    if (!present && !(await isPlayed(id))) return write(candidate, files);
    if (present && isSameVersion(present, candidate) && (await hasFiles(id, files))) {
      return present;
    }
  }
}

async function write(version: VersionJson, files: BroughtFiles): Promise<VersionJson> {
  const { id } = version;
  const placed = placeFiles(id, files);
  // Many libraries can be copies of one file in the pack: even a small pack could fill the disk.
  const bytes = placed.reduce((sum, { source }) => sum + statSync(source).size, 0);
  await ensureFreeSpace(DATA_DIR, bytes);
  // Another version with the same id may have left files in these folders.
  for (const folder of Object.values(foldersOf(id))) await removeAll(folder);
  for (const { source, file } of placed) {
    await mkdir(path.dirname(file), { recursive: true });
    await copyFile(source, file);
  }
  await getVersionCache().save(version);
  return version;
}

async function hasFiles(id: string, files: BroughtFiles): Promise<boolean> {
  for (const { source, file } of placeFiles(id, files)) {
    const present = await sha1File(file).catch(() => undefined);
    if (present !== (await sha1File(source))) return false;
  }
  return true;
}

function placeFiles(id: string, files: BroughtFiles): { source: string; file: string }[] {
  const folders = foldersOf(id);
  const place = (folder: string, content: ReadonlyMap<string, string>) =>
    Array.from(content, ([name, source]) => ({ source, file: safeJoinInside(folder, name) }));
  return [
    ...place(path.join(folders.version, JAR_MODS), files.jarMods),
    ...place(folders.libraries, files.libraries),
  ];
}

/** The folders that belong to this version alone. */
function foldersOf(id: string): { version: string; libraries: string } {
  const { jar, libraries } = ownPlaces(id, 'pack');
  return { version: path.dirname(clientJarPath(jar)), libraries: libraryFile(libraries) };
}
