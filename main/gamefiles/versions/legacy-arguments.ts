import type { ArgumentEntry, VersionJson } from '../../../bridge/records/version-json.ts';

/** The JVM arguments for versions whose description lists only arguments of the game. */
const DEFAULT_JVM_ARGUMENTS: readonly ArgumentEntry[] = [
  {
    rules: [{ action: 'allow', os: { name: 'windows' } }],
    // Drivers look for this text and then treat the program as the game.
    value:
      '-XX:HeapDumpPath=MojangTricksIntelDriversForPerformance_javaw.exe_minecraft.exe.heapdump',
  },
  {
    rules: [{ action: 'allow', os: { name: 'windows', version: '^10\\.' } }],
    value: ['-Dos.name=Windows 10', '-Dos.version=10.0'],
  },
  '-Djava.library.path=${natives_directory}',
  '-Djna.tmpdir=${natives_directory}',
  '-Dorg.lwjgl.system.SharedLibraryExtractPath=${natives_directory}',
  '-Dio.netty.native.workdir=${natives_directory}',
  '-Dminecraft.launcher.brand=${launcher_name}',
  '-Dminecraft.launcher.version=${launcher_version}',
  '-cp',
  '${classpath}',
];

/** The arguments of a version as lists, whichever of the two forms its description has. */
export function argumentLists(version: VersionJson): NonNullable<VersionJson['arguments']> {
  if (version.arguments) return version.arguments;
  if (version.minecraftArguments === undefined) return {};
  return {
    game: version.minecraftArguments.split(/\s+/).filter((text) => text !== ''),
    jvm: [...DEFAULT_JVM_ARGUMENTS],
  };
}
