import type { LibraryEntry, VersionJson } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { readZipEntries } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { INSTALLERS_DIR } from '../../core/paths.ts';
import { mavenGroupArtifact } from '../libraries/maven.ts';

const log = createLogger('Version/OptiFine');

/** What an OptiFine installer says of itself. Its texts are safe as parts of file names. */
export interface OptifineInstallerInfo {
  mcVersion: string;
  /**
   * Such as "HD_U_I6"; may be empty. If the launcher keeps another installer of the same edition, it
   * adds a number: "HD_U_I6-2".
   */
  edition: string;
  /** Game version and edition in one, such as "OptiFine_1.20.1_HD_U_I6". */
  optifineVersion: string;
  launchwrapperVersion?: string;
  /** Whether Forge can load the jar as a mod. */
  modCompatible: boolean;
}

const INSTALLER_CLASS = 'optifine/Installer.class';
/** Any of these may hold the version, depending on the edition's age. */
const VERSION_CLASSES = [
  'net/optifine/Config.class',
  'notch/net/optifine/Config.class',
  'Config.class',
  'VersionThread.class',
];
const VERSION_START = 'OptiFine_';
const LAUNCHWRAPPER_FILE = 'launchwrapper-of.txt';
const MANIFEST_FILE = 'META-INF/MANIFEST.MF';
const READ_ENTRIES = [INSTALLER_CLASS, ...VERSION_CLASSES, LAUNCHWRAPPER_FILE, MANIFEST_FILE];

const TWEAK_CLASS = 'optifine.OptiFineTweaker';
const PLAIN_LAUNCHWRAPPER = 'net.minecraft:launchwrapper:1.12';

export async function detectOptifineInstaller(
  file: string,
): Promise<OptifineInstallerInfo | undefined> {
  try {
    return describeInstaller(await readZipEntries(file, READ_ENTRIES));
  } catch (error) {
    log.warn(`Can't read ${file} as an installer:`, errorMessage(error));
    return undefined;
  }
}

/** The version that runs OptiFine with the game's own jar. */
export function buildOptifineVersionJson(
  info: OptifineInstallerInfo,
  game: VersionJson,
): VersionJson {
  const now = new Date().toISOString();
  const tweak = ['--tweakClass', TWEAK_CLASS];
  return {
    id: optifineVersionId(info),
    inheritsFrom: game.id,
    jar: game.id,
    type: 'release',
    time: now,
    releaseTime: now,
    mainClass: 'net.minecraft.launchwrapper.Launch',
    ...(game.minecraftArguments
      ? { minecraftArguments: [game.minecraftArguments, ...tweak].join(' ') }
      : { arguments: { game: tweak } }),
    libraries: [carried(optifineLibraryName(info)), ...launchwrapperFor(info, game)],
  };
}

export function optifineVersionId({ mcVersion, edition }: OptifineInstallerInfo): string {
  return `${mcVersion}-optifine-${edition}`;
}

/** The Maven coordinate of the jar that `optifine-patch.ts` makes. */
export function optifineLibraryName({ mcVersion, edition }: OptifineInstallerInfo): string {
  return `optifine:OptiFine:${mcVersion}_${edition}`;
}

/** Each edition has a launch wrapper of its own: one from a fake must not run in any other. */
export function optifineLaunchwrapperLibraryName({
  launchwrapperVersion,
  mcVersion,
  edition,
}: OptifineInstallerInfo): string | undefined {
  return (
    launchwrapperVersion &&
    `optifine:launchwrapper-of:${launchwrapperVersion}-${mcVersion}_${edition}`
  );
}

/** Where the player's installer is kept, for repairs. */
export function keptOptifineInstaller({
  mcVersion,
  edition,
}: Pick<OptifineInstallerInfo, 'mcVersion' | 'edition'>): string {
  return safeJoinInside(INSTALLERS_DIR, 'optifine', `${mcVersion}_${edition}.jar`);
}

/** The bytes of those `READ_ENTRIES` that the jar has, by name. */
type JarEntries = ReadonlyMap<string, Buffer>;

function describeInstaller(jar: JarEntries): OptifineInstallerInfo | undefined {
  if (!jar.has(INSTALLER_CLASS)) return undefined;
  const optifineVersion = findVersion(jar);
  const [name, mcVersion = '', ...rest] = optifineVersion?.split('_') ?? [];
  const edition = rest.join('_');
  if (!optifineVersion || name !== 'OptiFine') return undefined;
  if (!isVersion(mcVersion) || !/^[\w.-]*$/.test(edition)) return undefined;

  const launchwrapperVersion = readText(jar, LAUNCHWRAPPER_FILE).trim();
  if (launchwrapperVersion !== '' && !isVersion(launchwrapperVersion)) return undefined;
  const manifest = readText(jar, MANIFEST_FILE);
  return {
    mcVersion,
    edition,
    optifineVersion,
    ...(launchwrapperVersion && { launchwrapperVersion }),
    modCompatible: /FMLModType:|TweakClass:\s*optifine\./i.test(manifest),
  };
}

/** Finds OptiFine's version among the constants of a compiled class. */
function findVersion(jar: JarEntries): string | undefined {
  for (const name of VERSION_CLASSES) {
    const bytes = jar.get(name);
    const start = bytes?.indexOf(VERSION_START) ?? -1;
    if (!bytes || start === -1) continue;
    const length = bytes.subarray(start).findIndex((byte) => byte < 32 || byte > 122);
    return bytes.toString('latin1', start, length === -1 ? undefined : start + length);
  }
  return undefined;
}

function isVersion(text: string): boolean {
  return /^[A-Za-z0-9][\w.-]*$/.test(text);
}

function readText(jar: JarEntries, name: string): string {
  return jar.get(name)?.toString('latin1') ?? '';
}

function launchwrapperFor(info: OptifineInstallerInfo, game: VersionJson): LibraryEntry[] {
  const own = optifineLaunchwrapperLibraryName(info);
  if (own) return [carried(own)];
  // Older editions need the game's own launch wrapper, which only the oldest game versions list.
  const plain = mavenGroupArtifact(PLAIN_LAUNCHWRAPPER);
  const isThere = game.libraries?.some(({ name }) => mavenGroupArtifact(name) === plain);
  return isThere ? [] : [{ name: PLAIN_LAUNCHWRAPPER }];
}

/** A library from the installer's jar: the installation puts it into the libraries folder. */
function carried(name: string): LibraryEntry {
  return { name, downloadable: false, includeInClasspath: true };
}
