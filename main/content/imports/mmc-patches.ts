import { existsSync } from 'node:fs';
import path from 'node:path';
import type {
  JarModFile,
  LibraryEntry,
  RemoteFile,
  VersionJson,
} from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { isVersionName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import { readDocument } from './mmc-folder.ts';
import { componentVersion, type MmcComponent, type MmcPack } from './mmc-pack.ts';

const log = createLogger('Instance/Import/MMCProfile');

/** Folders that all instances of an installed MultiMC or Prism Launcher share. */
export interface MmcLauncherFolders {
  /** Descriptions of components. */
  metaDir?: string | undefined;
  librariesDir?: string | undefined;
}

/** What one component adds to the game. It comes from outside, and may hold anything. */
export interface MmcPatch extends Pick<
  VersionJson,
  'type' | 'time' | 'releaseTime' | 'mainClass' | 'minecraftArguments' | 'assetIndex' | 'assets'
> {
  uid?: string;
  version?: string;
  libraries?: MmcLibrary[];
  '+libraries'?: MmcLibrary[];
  mainJar?: MmcFile;
  '+tweakers'?: string[];
  compatibleJavaName?: string;
  compatibleJavaMajors?: number[];
  jarMods?: MmcJarMod[];
  '+jarMods'?: MmcJarMod[];
}

interface MmcFile {
  downloads?: { artifact?: Partial<RemoteFile> };
}

interface MmcLibrary extends LibraryEntry {
  'MMC-hint'?: string;
}

interface MmcJarMod extends MmcFile {
  name?: string;
  'MMC-filename'?: string;
}

/** All patches in one. Where several set the same field, the last one counts. */
export interface MergedPatches extends Pick<MmcPatch, (typeof LAST_COUNTS)[number]> {
  libraries: LibraryEntry[];
  /** The type in the game's own patch. In `type`, a later patch may have replaced it. */
  gameReleaseType?: MmcPatch['type'];
  mainJar?: RemoteFile;
  hasTweakers: boolean;
  /** Names of libraries that lie only on the player's disk. */
  localLibraries: string[];
  jarModFiles: JarModFile[];
  /** How many jar mods were left out because they name no file. */
  droppedJarMods: number;
}

const LAST_COUNTS = [
  'type',
  'time',
  'releaseTime',
  'mainClass',
  'minecraftArguments',
  'assetIndex',
  'assets',
  'compatibleJavaName',
  'compatibleJavaMajors',
] as const;

/** Returns the components' patches in order. Only LWJGL's may be missing, if the game brings LWJGL. */
export async function collectMmcPatches(
  { components }: MmcPack,
  folders: { instanceDir: string; mcVersion: string; metaDir?: string | undefined },
): Promise<MmcPatch[]> {
  const patches: MmcPatch[] = [];
  for (const component of components.filter(({ uid }) => isVersionName(uid))) {
    const { uid } = component;
    const patch =
      (await readPatch(component, folders)) ??
      (uid === 'net.minecraft' ? await describeGame(folders.mcVersion) : undefined);
    if (patch) patches.push({ ...patch, uid });
    else if (uid === 'org.lwjgl' || uid === 'org.lwjgl3') {
      log.warn(`No patch for ${uid}; relying on the vanilla base libraries`);
    } else throw missingPatch(component, folders);
  }
  const lwjgl3 = components.find(({ uid }) => uid === 'org.lwjgl3');
  if (lwjgl3 && !patches.some(bringsLwjgl3)) throw missingPatch(lwjgl3, folders);
  return patches;
}

export function mergeMmcComponentPatches(patches: readonly MmcPatch[]): MergedPatches {
  const merged: MergedPatches = {
    libraries: [],
    hasTweakers: false,
    localLibraries: [],
    jarModFiles: [],
    droppedJarMods: 0,
  };
  const jarModNames = new Set<string>();
  for (const patch of patches) {
    const filled = LAST_COUNTS.filter((key) => hasValue(patch[key]));
    Object.assign(merged, Object.fromEntries(filled.map((key) => [key, patch[key]])));
    if (patch.uid === 'net.minecraft') merged.gameReleaseType = patch.type;
    const mainJar = remoteFile(patch.mainJar);
    if (mainJar) merged.mainJar = mainJar;
    merged.hasTweakers ||= hasValue(patch['+tweakers']);
    for (const library of objectsIn(patch.libraries, patch['+libraries'])) {
      const isLocal = library['MMC-hint'] === 'local';
      if (isLocal) merged.localLibraries.push(library.name);
      merged.libraries.push(isLocal ? { ...library, downloadable: false } : library);
    }
    for (const jarMod of objectsIn(patch.jarMods, patch['+jarMods'])) {
      addJarMod(merged, jarMod, jarModNames);
    }
  }
  return merged;
}

/** Old versions of the game bring only LWJGL 2, whose libraries begin with "org.lwjgl.lwjgl:". */
function bringsLwjgl3(patch: MmcPatch): boolean {
  const libraries = objectsIn(patch.libraries, patch['+libraries']);
  const isListed = libraries.some(({ name }) => String(name).startsWith('org.lwjgl:'));
  return isListed || patch.uid === 'org.lwjgl3';
}

function addJarMod(merged: MergedPatches, jarMod: MmcJarMod, known: Set<string>): void {
  const file = jarModFilename(jarMod);
  if (!file) {
    // Only the first is logged: the pack is refused anyway, and may have millions of them.
    if (merged.droppedJarMods === 0) {
      log.warn('Dropping jar-mod entry with no resolvable filename:', jarMod);
    }
    merged.droppedJarMods++;
  } else if (known.has(file)) {
    log.warn(`Duplicate jar-mod filename ${file}; keeping the first entry`);
  } else {
    known.add(file);
    merged.jarModFiles.push({ file, ...remoteFile(jarMod) });
  }
}

function jarModFilename({ name, 'MMC-filename': filename }: MmcJarMod): string | undefined {
  if (filename) return String(filename);
  if (!name) return undefined;
  try {
    return String(name).includes(':') ? path.posix.basename(mavenPath(name)) : String(name);
  } catch {
    return undefined;
  }
}

/** Reads the other launcher's patch only if the instance has no patch file of its own. */
async function readPatch(
  component: MmcComponent,
  { instanceDir, metaDir }: { instanceDir: string; metaDir?: string | undefined },
): Promise<MmcPatch | undefined> {
  const { uid } = component;
  const own = path.join(instanceDir, 'patches', `${uid}.json`);
  if (existsSync(own)) return readPatchFile(own);
  const version = componentVersion(component);
  if (!metaDir || !version || !isVersionName(version)) return undefined;
  return readPatchFile(path.join(metaDir, uid, `${version}.json`));
}

async function readPatchFile(file: string): Promise<MmcPatch | undefined> {
  try {
    const patch: unknown = JSON.parse(await readDocument(file));
    return isJsonObject(patch) ? patch : undefined;
  } catch (error) {
    log.debug(`No patch in ${file}:`, errorMessage(error));
    return undefined;
  }
}

/** The game's own description, as the other launcher would write it. */
async function describeGame(id: string): Promise<MmcPatch | undefined> {
  const version = await readVanillaVersion(id);
  if (!version) return undefined;
  const { javaVersion, downloads, type, time, releaseTime, mainClass } = version;
  const { minecraftArguments, libraries, assetIndex, assets } = version;
  return {
    uid: 'net.minecraft',
    version: id,
    type,
    time,
    releaseTime,
    mainClass,
    minecraftArguments,
    libraries,
    assetIndex,
    assets,
    compatibleJavaName: javaVersion?.component,
    compatibleJavaMajors: javaVersion && [javaVersion.majorVersion],
    mainJar: { downloads: { artifact: downloads?.client } },
  };
}

/** Without the network, finds only versions that were used before. */
export async function readVanillaVersion(id: string): Promise<VersionJson | undefined> {
  try {
    const versions = getVersionCache();
    const entry = await versions.findVanillaVersion(id);
    return entry && (await versions.getVersionJson(entry));
  } catch (error) {
    log.warn(`Vanilla version JSON for ${id} unavailable:`, errorMessage(error));
    return undefined;
  }
}

function missingPatch(
  component: MmcComponent,
  { metaDir }: { metaDir?: string | undefined },
): Error {
  const name = [component.uid, componentVersion(component)].filter(Boolean).join(' ');
  return new Error(
    metaDir
      ? `The pack needs metadata for ${name} that is not in the Prism data folder`
      : `This export does not include ${name}, import the installed instance from Prism instead`,
  );
}

function remoteFile(file: MmcFile | undefined): RemoteFile | undefined {
  const { url, sha1 = '', size = 0 } = file?.downloads?.artifact ?? {};
  return url ? { url, sha1, size } : undefined;
}

function hasValue(value: unknown): boolean {
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}

function objectsIn<T>(...lists: (T[] | undefined)[]): T[] {
  return lists.flat().filter((each) => isJsonObject(each)) as T[];
}
