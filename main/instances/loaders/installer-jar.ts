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

/** Decides paths on disk and in stored versions, so it stays as it is whatever the program's id. */
const CARRIED_DATA_GROUP = 'app.tarnwick.launcher';

/** The profile of an installer of the first form, which only carries files. */
interface CopyingProfile {
  install: {
    /** The entry that holds the loader's own library. */
    filePath: string;
    /** Its coordinate. */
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
 * The version that an installer makes. Its libraries and data are unpacked into the libraries
 * folder; nothing of it is run.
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
  // A build's number doesn't tell the form: many old builds were published anew in the second one.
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

  /** Puts an entry where a coordinate has its file; returns whether there is such an entry. */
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
      // A repository may have it.
      log.warn(`Failed to extract bundled library ${library.name}:`, error);
    }
    unpacked.push(isCarried ? asCarried(library) : library);
  }
  return unpacked;
}

/** A repository need not have it, and the installer brings it with every repair. */
function asCarried(library: LibraryEntry): LibraryEntry {
  return { ...library, downloadable: false };
}

/** Unpacks each entry that a value names as a library. The value then names that library. */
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
