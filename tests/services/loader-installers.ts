/*
 * Builds installer jars in memory, in the two forms that Forge has used. The newer form has a
 * profile with processors, a separate version description and the loader's library in a `maven`
 * folder; the older one puts the description inside the profile and the library at the jar's root.
 * Both functions take the same options, so a caller can choose between them by version. Libraries
 * that the jar doesn't carry point to the given repository.
 */
import type { InstallerProcessor, VersionJson } from '../../bridge/records/version-json.ts';
import { mavenPath } from '../../main/gamefiles/libraries/maven.ts';
import { jar } from './archives.ts';
import { checkedLibrary, libraryAt } from './maven.ts';
import { PLAIN_ARGUMENTS } from './mojang.ts';

export interface InstallerOptions {
  loader: 'forge' | 'neoforge';
  gameVersion: string;
  /**
   * The bare build, such as "47.2.0"; the game version is joined on where an id or file name needs
   * it.
   */
  loaderVersion: string;
  /** The loader's own library; the installer carries it. */
  library: string;
  /** The address of the Maven repository that has the other libraries. */
  repository: string;
}

const TWEAKER = 'net.minecraftforge.fml.common.launcher.FMLTweaker';
const TIMES = { time: '2023-12-20T10:00:00+00:00', releaseTime: '2023-12-20T10:00:00+00:00' };

/** An installer of today: processors make the game's patched jar out of the plain one. */
export async function processingInstaller(options: InstallerOptions): Promise<Buffer> {
  const { loader, gameVersion, loaderVersion, library, repository } = options;
  const tool = 'standin:installertools:1.4.1';
  const helper = 'standin:binarypatcher:1.1.1';
  // Real profiles leave out `sides` and `classpath` if these lists would be empty.
  const processor = (sides: string[] | undefined, args: string[]): InstallerProcessor => ({
    ...(sides && { sides, classpath: [helper] }),
    jar: tool,
    args,
  });
  // In `data`, brackets mean a Maven coordinate, single quotes a literal text, and a leading slash
  // a file inside the installer. Arguments refer to these entries in braces, so `{PATCHED}` on the
  // client of 1.20.1-47.2.0 means the library `net.minecraftforge:forge:1.20.1-47.2.0:client`. The
  // first processor is for servers only and the last for clients only; the two between name no
  // side and so apply to both.
  const profile = {
    spec: 1,
    version: `${gameVersion}-${loader}-${loaderVersion}`,
    minecraft: gameVersion,
    data: {
      BINPATCH: { client: '/data/client.lzma', server: '/data/server.lzma' },
      PATCHED: { client: `[${library}:client]`, server: `[${library}:server]` },
      PATCHED_SHA: { client: "'0123'" },
      MOJMAPS: { client: `[net.minecraft:client:${gameVersion}:mappings@txt]` },
    },
    processors: [
      processor(['server'], ['--task', 'EXTRACT_FILES', '--output', '{ROOT}/run.sh']),
      processor(undefined, [
        '--mojmap',
        `[net.minecraft:server:${gameVersion}:mappings@txt]`,
        '--output',
        `[standin:mappings:${gameVersion}@txt]`,
      ]),
      processor(
        undefined,
        `--task DOWNLOAD_MOJMAPS --version ${gameVersion} --side {SIDE} --output {MOJMAPS}`.split(
          ' ',
        ),
      ),
      processor(
        ['client'],
        ['--clean', '{MINECRAFT_JAR}', '--apply', '{BINPATCH}', '--output', '{PATCHED}'],
      ),
    ],
    libraries: await Promise.all([tool, helper].map((name) => checkedLibrary(repository, name))),
  };
  // Both libraries lack an address: the installer carries the first, a processor makes the second.
  const own = await Promise.all(
    [library, `${library}:client`].map((name) => checkedLibrary('', name)),
  );
  // Only the address is blanked; the rest of each record stays. The second library has the same
  // coordinate as the client's `PATCHED` entry, which ties the processor's output to what the
  // version needs at launch.
  for (const { downloads } of own) downloads.artifact.url = '';
  // For Forge 47.2.0 the id is `1.20.1-forge-47.2.0`, the same text as the profile's `version`.
  // `${library_directory}` is in plain quotes, so it stays as written for the launcher to fill in.
  const version: VersionJson = {
    id: `${gameVersion}-${loader}-${loaderVersion}`,
    inheritsFrom: gameVersion,
    type: 'release',
    ...TIMES,
    mainClass: 'cpw.mods.bootstraplauncher.BootstrapLauncher',
    arguments: {
      game: ['--launchTarget', `${loader}client`],
      jvm: ['-DlibraryDirectory=${library_directory}'],
    },
    libraries: [await checkedLibrary(repository, 'cpw.mods:bootstraplauncher:1.1.2'), ...own],
  };
  // The names under `data/` must match the `BINPATCH` paths, less their leading slash. The library
  // lies at its Maven path, where its coordinate leads; the `:client` jar isn't included, since a
  // processor has to make it.
  return jar({
    'install_profile.json': JSON.stringify(profile),
    'version.json': JSON.stringify(version),
    'data/client.lzma': 'patches of the client',
    'data/server.lzma': 'patches of the server',
    [`maven/${mavenPath(library)}`]: await libraryAt(mavenPath(library)),
  });
}

/** An installer of old: it only carries the loader's library and a description. */
export async function copyingInstaller(options: InstallerOptions): Promise<Buffer> {
  const { gameVersion, loaderVersion, library, repository } = options;
  // Used both in the profile and as the name of the jar's entry, so that the profile leads to the
  // library's bytes.
  const filePath = `forge-${gameVersion}-${loaderVersion}-universal.jar`;
  // Has no `inheritsFrom`, unlike the newer form, and its libraries give only a name and a
  // repository, with no checksum. The id repeats the game version, as in
  // `1.12.2-forge1.12.2-14.23.5.2768`.
  const versionInfo: VersionJson = {
    id: `${gameVersion}-forge${gameVersion}-${loaderVersion}`,
    type: 'release',
    ...TIMES,
    mainClass: 'net.minecraft.launchwrapper.Launch',
    minecraftArguments: `${PLAIN_ARGUMENTS} --tweakClass ${TWEAKER}`,
    libraries: [
      { name: library, url: `${repository}/` },
      { name: 'org.ow2.asm:asm-all:5.2', url: `${repository}/` },
    ],
  };
  return jar({
    'install_profile.json': JSON.stringify({
      install: { filePath, path: library, minecraft: gameVersion },
      versionInfo,
    }),
    [filePath]: await libraryAt(mavenPath(library)),
  });
}
