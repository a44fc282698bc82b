import path from 'node:path';
import type {
  InstallerData,
  InstallerProcessor,
  LibraryEntry,
  VersionJson,
} from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { ZipArchive } from '../../base/files/zip-archive.ts';
import { extractZipEntry } from '../../base/files/zip-extract.ts';
import { createLogger } from '../../base/log.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';

const log = createLogger('Version/Loader');

/** Part of paths on disk and in stored versions: it must stay, even if the program's id changes. */
const CARRIED_DATA_GROUP = 'app.tarnwick.launcher';

/** Installers come in two forms. This is the profile of the first, which only carries files. */
interface CopyingProfile {
  install: {
    /** The entry that holds the loader's own library. */
    filePath: string;
    /** That library's Maven coordinate. */
    path: string;
    minecraft: string;
  };
  versionInfo: VersionJson;
}

/** The profile of an installer of the second form, which runs processors. */
interface ProcessingProfile {
  versionInfo?: undefined;
  data?: InstallerData;
  processors?: InstallerProcessor[];
  libraries?: LibraryEntry[];
}

/**
 * Returns the version that an installer makes. Unpacks the installer's libraries and data into the
 * libraries folder, but runs none of its programs.
 */
export async function parseLoaderInstaller(
  file: string,
  { rawLoaderVersion }: Pick<LoaderInstallerInfo, 'rawLoaderVersion'>,
  librariesDir: string,
): Promise<VersionJson> {
  await using archive = await ZipArchive.open(file);
  const jar = new InstallerJar(archive, librariesDir);
  const profile = await jar.readJson<CopyingProfile | ProcessingProfile>(
    'install_profile.json',
    'Format 2 installer missing install_profile.json',
  );
  // Only `versionInfo` tells the two forms of installers apart: old builds may have either form.
  return profile.versionInfo
    ? await readCopying(jar, profile)
    : await readProcessing(jar, profile, rawLoaderVersion);
}

class InstallerJar {
  readonly #archive: ZipArchive;
  readonly #librariesDir: string;

  constructor(archive: ZipArchive, librariesDir: string) {
    this.#archive = archive;
    this.#librariesDir = librariesDir;
  }

  async readJson<T>(name: string, missing: string): Promise<T> {
    const entry = this.#archive.find(name);
    if (!entry) throw new Error(missing);
    return JSON.parse((await this.#archive.read(entry)).toString('utf8')) as T;
  }

  /** Unpacks an entry to the path of a Maven coordinate; returns whether there is such an entry. */
  async unpack(name: string, coordinate: string): Promise<boolean> {
    const entry = this.#archive.find(name);
    if (!entry) return false;
    const target = safeJoinInside(this.#librariesDir, mavenPath(coordinate));
    await extractZipEntry(this.#archive, entry, target);
    return true;
  }
}

async function readCopying(
  jar: InstallerJar,
  { install, versionInfo }: CopyingProfile,
): Promise<VersionJson> {
  if (!(await jar.unpack(install.filePath, install.path))) {
    throw new Error(`Format 1 installer missing bundled jar: ${install.filePath}`);
  }
  const { id, type, time, releaseTime, mainClass = '', minecraftArguments } = versionInfo;
  return {
    id,
    ...(type && { type }),
    ...(time && { time }),
    ...(releaseTime && { releaseTime }),
    inheritsFrom: install.minecraft,
    mainClass,
    ...(minecraftArguments && { minecraftArguments }),
    libraries: (versionInfo.libraries ?? []).map((library) =>
      library.name === install.path ? asCarried(library) : library,
    ),
  };
}

async function readProcessing(
  jar: InstallerJar,
  profile: ProcessingProfile,
  rawVersion: string,
): Promise<VersionJson> {
  const version = await jar.readJson<VersionJson>(
    'version.json',
    'Format 2 installer missing version.json',
  );
  if (Array.isArray(profile.data)) {
    throw new Error(
      'install_profile.json.data is an array (expected object). This is a known upstream bug.',
    );
  }
  const libraries = [
    ...(version.libraries ?? []),
    // These serve the processors only.
    ...(profile.libraries ?? []).map((library) => ({ ...library, includeInClasspath: false })),
  ];
  const { data, files } = await unpackData(jar, profile.data ?? {}, rawVersion);
  return {
    ...version,
    libraries: [...(await unpackLibraries(jar, libraries)), ...files],
    data,
    processors: profile.processors ?? [],
  };
}

async function unpackLibraries(
  jar: InstallerJar,
  libraries: LibraryEntry[],
): Promise<LibraryEntry[]> {
  const unpacked: LibraryEntry[] = [];
  for (const library of libraries) {
    let isCarried = false;
    try {
      isCarried = await jar.unpack(`maven/${mavenPath(library.name)}`, library.name);
    } catch (error) {
      // The library is downloaded instead, if a repository has it.
      log.warn(`Failed to extract bundled library ${library.name}:`, error);
    }
    unpacked.push(isCarried ? asCarried(library) : library);
  }
  return unpacked;
}

/** Marks a library as unpacked from the installer, not downloaded: a repository may lack it. */
function asCarried(library: LibraryEntry): LibraryEntry {
  return { ...library, downloadable: false };
}

/** Unpacks the files that `data` names by path. The returned data has Maven coordinates instead. */
async function unpackData(
  jar: InstallerJar,
  data: InstallerData,
  rawVersion: string,
): Promise<{ data: InstallerData; files: LibraryEntry[] }> {
  const files = new Map<string, LibraryEntry>();
  const unpack = async (value: string): Promise<string> => {
    if (!value.startsWith('/')) return value;
    const name = dataCoordinate(value, rawVersion);
    if (!(await jar.unpack(value.slice(1), name))) {
      throw new Error(`Installer data entry missing from ZIP: ${value}`);
    }
    files.set(name, { name, includeInClasspath: false, downloadable: false });
    return `[${name}]`;
  };
  const unpacked: InstallerData = {};
  for (const [key, { client, server }] of Object.entries(data)) {
    unpacked[key] = {
      client: await unpack(client),
      ...(server && { server: await unpack(server) }),
    };
  }
  return { data: unpacked, files: [...files.values()] };
}

function dataCoordinate(entry: string, rawVersion: string): string {
  const [classifier, ...extension] = path.posix.basename(entry).split('.');
  const artifact = `${rawVersion.replaceAll('-', '.')}-installer-extracts`;
  const name = [CARRIED_DATA_GROUP, artifact, rawVersion, classifier].join(':');
  return `${name}@${extension.join('.') || 'bin'}`;
}
