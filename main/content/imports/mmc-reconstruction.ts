import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { JarModFile, VersionJson } from '../../../bridge/records/version-json.ts';
import type { VersionEntry } from '../../../bridge/records/versions.ts';
import { errorCode } from '../../base/errors.ts';
import { isPlainName, isReservedWindowsName } from '../../base/files/names.ts';
import { createLimiter } from '../../base/limiter.ts';
import { VERSIONS_DIR } from '../../core/paths.ts';
import { libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { LOCAL_VERSION_SCHEME } from '../../gamefiles/versions/version-folders.ts';
import type { MmcPack } from './mmc-pack.ts';
import {
  collectMmcPatches,
  mergeMmcComponentPatches,
  type MmcLauncherFolders,
} from './mmc-patches.ts';
import { buildMmcVersionJson, mmcVersionId } from './mmc-version.ts';

export interface MmcReconstruction extends MmcLauncherFolders {
  instanceDir: string;
  pack: MmcPack;
  mcVersion: string;
}

/** In the folder of a version, and of an instance of the other launcher. */
const JAR_MODS = 'jarmods';

/** Two imports must not take the same id for different versions. */
const oneAtATime = createLimiter(1);

/**
 * Makes a version of this launcher of one that only MultiMC or Prism Launcher can describe: a custom
 * client, or archives that are laid over the game's own jar.
 */
export async function reconstructMmcVersion(wanted: MmcReconstruction): Promise<VersionEntry> {
  const { pack, mcVersion, instanceDir, librariesDir } = wanted;
  const patches = await collectMmcPatches(pack, wanted);
  const merged = mergeMmcComponentPatches(patches);
  const id = mmcVersionId(pack, { mcVersion, patches });
  const version = await buildMmcVersionJson(merged, { id, mcVersion });

  const jarMods = await readJarMods(merged.jarModFiles, path.join(instanceDir, JAR_MODS));
  const libraryDirs = [
    path.join(instanceDir, 'libraries'),
    ...(librariesDir ? [librariesDir] : []),
  ];
  for (const name of merged.localLibraries) await copyLocalLibrary(name, libraryDirs);
  const stored = await oneAtATime(() => store(version, jarMods));
  const { type = 'custom', time = '', releaseTime = '' } = stored;
  return { id: stored.id, type, url: LOCAL_VERSION_SCHEME + stored.id, time, releaseTime };
}

/** Those that the pack brings along, by name. The others are downloaded. */
type JarMods = ReadonlyMap<string, Buffer>;

async function readJarMods(files: readonly JarModFile[], folder: string): Promise<JarMods> {
  const unsafe = files.find(({ file }) => !isPlainName(file) || isReservedWindowsName(file));
  if (unsafe) throw new Error(`Unsafe jar-mod filename in pack: ${unsafe.file}`);
  const jarMods = new Map<string, Buffer>();
  for (const { file } of files.filter(({ url }) => !url)) {
    const source = path.join(folder, file);
    if (!existsSync(source)) throw new Error(`Jar mod missing from pack: ${file}`);
    jarMods.set(file, await readFile(source));
  }
  return jarMods;
}

/** Into the folder that all versions share: what lies there already may belong to another one. */
async function copyLocalLibrary(name: string, folders: readonly string[]): Promise<void> {
  const relative = mavenPath(name);
  const target = libraryFile(relative);
  const source = folders
    .flatMap((folder) =>
      [path.posix.basename(relative), relative].map((each) => path.join(folder, each)),
    )
    .find((file) => existsSync(file));
  if (!source) throw new Error(`A required library is missing from the pack: ${name}`);
  await mkdir(path.dirname(target), { recursive: true });
  try {
    await copyFile(source, target, constants.COPYFILE_EXCL);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}

/** Another version may have the id: then this one gets a number. The same one is used again. */
async function store(version: VersionJson, jarMods: JarMods): Promise<VersionJson> {
  for (let number = 1; ; number++) {
    const id = number === 1 ? version.id : `${version.id}-${number}`;
    const candidate = { ...version, id, jar: id };
    const present = await getVersionCache().readStoredVersion(id);
    if (!present) return write(candidate, jarMods);
    if (isSameVersion(present, candidate) && (await hasJarMods(id, jarMods))) return present;
  }
}

async function write(version: VersionJson, jarMods: JarMods): Promise<VersionJson> {
  const { id } = version;
  const folder = path.join(VERSIONS_DIR, id);
  // Of a description that is gone; the installation makes them anew.
  for (const jar of [`${id}.jar`, `${id}.base.jar`]) {
    await rm(path.join(folder, jar), { force: true });
  }
  if (jarMods.size > 0) await mkdir(path.join(folder, JAR_MODS), { recursive: true });
  for (const [file, bytes] of jarMods) await writeFile(path.join(folder, JAR_MODS, file), bytes);
  await getVersionCache().save(version);
  return version;
}

/** Versions that name no time got that of their import. */
function isSameVersion(present: VersionJson, wanted: VersionJson): boolean {
  const [a, b] = [present, wanted].map((version) =>
    JSON.parse(JSON.stringify({ ...version, time: '', releaseTime: '' })),
  );
  return isDeepStrictEqual(a, b);
}

async function hasJarMods(id: string, jarMods: JarMods): Promise<boolean> {
  for (const [file, bytes] of jarMods) {
    const present = path.join(VERSIONS_DIR, id, JAR_MODS, file);
    if (!(await readFile(present).catch(() => undefined))?.equals(bytes)) return false;
  }
  return true;
}
