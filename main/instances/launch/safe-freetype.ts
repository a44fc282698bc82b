import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { within, type Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { ZipArchive } from '../../base/files/zip-archive.ts';
import { extractZipEntry } from '../../base/files/zip-extract.ts';
import { isWholeZip } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { UncheckedLibraryTask } from '../../gamefiles/downloads/task-kinds.ts';
import { libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { joinRepositoryUrl, mavenPath } from '../../gamefiles/libraries/maven.ts';
import { platformForArch } from '../../gamefiles/libraries/platform.ts';

const log = createLogger('Game/FreeType');

/** With these, a font in a server's resource pack can run any program on the player's computer. */
const UNSAFE = /^org\.lwjgl:lwjgl-freetype:3\.(?:3\.\d+|4\.[0-3])(?::|$)/;

const SAFE = 'org.lwjgl:lwjgl-freetype:3.4.3-mojang-2.15.0';

/** The classifiers of the safe library, by system and processor. There are no others. */
const CLASSIFIERS: Readonly<Record<string, string>> = {
  'windows x64': 'natives-windows',
  'windows arm64': 'natives-windows-arm64',
  'osx x64': 'natives-macos',
  'osx arm64': 'natives-macos-arm64',
  'linux x64': 'natives-linux',
};

const PATIENCE_MS = 15_000;
/** The wait after a launch has waited in vain: without a network, the library never comes. */
const LATER_PATIENCE_MS = 2000;

let patienceMs = PATIENCE_MS;
const prepareOnce = singleFlight<string>();

/**
 * Returns the option that gives the game a safe FreeType in place of an unsafe one. Never fails: if
 * the safe one can't be had, the game starts with its own.
 */
export async function safeFreeTypeOption(
  { libraries, gameArch }: Pick<ResolvedVersion, 'libraries' | 'gameArch'>,
  clock: Clock,
): Promise<string[]> {
  if (!libraries.some(({ name }) => UNSAFE.test(name))) return [];
  const { os, arch } = platformForArch(gameArch);
  const classifier = CLASSIFIERS[`${os} ${arch}`];
  if (!classifier) return without(`there is none for ${os} ${arch}`);
  try {
    const preparing = prepareOnce(() => prepareLibrary(classifier), classifier);
    const library = await within(patienceMs, preparing, clock);
    if (library) return [`-Dorg.lwjgl.freetype.libname=${library}`];
  } catch (error) {
    return without(errorMessage(error));
  }
  patienceMs = LATER_PATIENCE_MS;
  return without('its download takes long, and goes on for the next launch');
}

function without(reason: string): string[] {
  log.warn(`The game starts with its own FreeType, not the safe one: ${reason}`);
  return [];
}

/** Returns the unpacked library. Its jar is only downloaded if it isn't there, or is damaged. */
async function prepareLibrary(classifier: string): Promise<string> {
  const place = mavenPath(`${SAFE}:${classifier}`);
  const jar = libraryFile(place);
  if (!(await isWholeZip(jar))) {
    const url = joinRepositoryUrl(endpointTable.MINECRAFT_LIBRARIES_URL, place);
    const result = await new UncheckedLibraryTask(url, jar).download();
    if (!result.success) throw result.error;
  }
  await using archive = await ZipArchive.open(jar);
  const entry = archive.entries.find(({ name }) => /freetype\.(?:dll|dylib|so)$/.test(name));
  if (!entry) throw new Error(`${jar} holds no library`);
  const library = jar.replace(/\.jar$/, path.extname(entry.name));
  await extractZipEntry(archive, entry, library);
  await assertLoads(library);
  return library;
}

/** A library for Linux names the versions of the system's C library that it needs. */
async function assertLoads(library: string): Promise<void> {
  const text = await readFile(library, 'latin1');
  const needed = [...text.matchAll(/GLIBC_2\.(\d+)/g)].map(([, minor]) => Number(minor));
  if (needed.length === 0) return;
  const newest = Math.max(...needed);
  const present = await glibcVersion();
  if (!(newest <= Number(present.split('.')[1]))) {
    throw new Error(`it needs glibc 2.${newest}, and this system has ${present}`);
  }
}

/**
 * Returns "none" on systems with another C library, such as musl. Asks another process: this one
 * would stand still until all its threads answer, and they may be copying large files.
 */
async function glibcVersion(): Promise<string> {
  const script = 'process.report.getReport().header.glibcVersionRuntime ?? "none"';
  const { stdout } = await promisify(execFile)(process.execPath, ['--print', script]);
  return stdout.trim();
}
