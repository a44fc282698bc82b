import { componentOf } from '../../../bridge/intel-runtimes.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { compareVersionStrings } from '../../../bridge/version-compare.ts';
import { mavenGroupArtifact, mavenVersion } from '../libraries/maven.ts';
import type { Platform } from '../libraries/platform.ts';

/**
 * Later builds of Java 8 have broken some games for good. These games get an older build, which
 * has a folder of its own beside the ordinary runtime and isn't shown to players.
 */
const ORDINARY = 'jre-legacy';
const OLDER = 'jre-legacy-older';

/**
 * Forge's library for Minecraft 1.6.4 and before. The second name comes from installers that were
 * published again later.
 */
const OLD_FORGE = /^net\.minecraftforge:(?:minecraftforge:|forge:1\.[56]\b)/;

/** The older Java 8 in place of the ordinary one; any other runtime stays as it is. */
export function olderRuntime(runtime: string): string {
  return componentOf(runtime) === ORDINARY ? runtime.replace(ORDINARY, OLDER) : runtime;
}

/** The ordinary Java 8 in place of the older one; any other runtime stays as it is. */
export function ordinaryRuntime(runtime: string): string {
  return isOlderRuntime(runtime) ? runtime.replace(OLDER, ORDINARY) : runtime;
}

export function isOlderRuntime(runtime: string): boolean {
  return componentOf(runtime) === OLDER;
}

/** Returns the first build of Java 8 that breaks some games on a platform. */
export function brokenSince(platform: Platform): string {
  return isIntelMac(platform) ? '8.0.251' : '8.0.321';
}

/** Returns a range of Java 8 builds that break no games, in the form that the catalogue expects. */
export function olderJavaVersions(platform: Platform): string {
  return `${isIntelMac(platform) ? '8.0.222' : '8.0.302'}..<${brokenSince(platform)}`;
}

/** `platform` has the architecture of the game, which may differ from the machine's. */
export function needsOlderJava(
  libraries: ResolvedVersion['libraries'],
  platform: Platform,
): boolean {
  const has = (start: string) => libraries.some(({ name }) => name.startsWith(start));
  // Forge for Minecraft 1.6.4 and before, and for 1.16.3 to 1.16.5.
  if (libraries.some(({ name }) => OLD_FORGE.test(name) || isFragileModLauncher(name))) return true;
  // On macOS, later builds of Java 8 crash modded games that use LWJGL 2.
  const isChanged = has('net.minecraftforge:') || has('optifine:');
  return isIntelMac(platform) && isChanged && has('org.lwjgl.lwjgl:');
}

function isFragileModLauncher(library: string): boolean {
  const version = mavenVersion(library);
  return (
    mavenGroupArtifact(library) === 'cpw.mods:modlauncher' &&
    compareVersionStrings(version, '8.0') >= 0 &&
    compareVersionStrings(version, '8.1.3') < 0
  );
}

function isIntelMac({ os, arch }: Platform): boolean {
  return os === 'osx' && arch === 'x64';
}
