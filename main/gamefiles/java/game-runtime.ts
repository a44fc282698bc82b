import { intelRuntime } from '../../../bridge/intel-runtimes.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { hostPlatform, runsIntelPrograms, type Platform } from '../libraries/platform.ts';
import { canonicalRuntimeComponent, compareJavaVersions } from './components.ts';
import { brokenSince, isOlderRuntime, needsOlderJava, olderRuntime } from './older-java.ts';
import type { JavaRuntimeManager } from './runtime-manager.ts';

export interface GameRuntime {
  wanted: string;
  /** The installed runtime to use: the wanted one, else another with which the game may run. */
  present: string | undefined;
}

interface Options {
  /** The instance's `javaComponent`: chosen by the player, or set along with the game's version. */
  chosen?: string | undefined;
  host?: Platform;
}

/** Finds the runtime that a game runs with. Installations, repairs and starts all use this. */
export async function findGameRuntime(
  version: ResolvedVersion,
  java: Pick<
    JavaRuntimeManager,
    'isInstalled' | 'getInstalledVersion' | 'findMajor' | 'expectMajor'
  >,
  { chosen, host = hostPlatform() }: Options = {},
): Promise<GameRuntime> {
  const { javaVersion, gameJavaVersion = javaVersion, gameArch, libraries } = version;
  const gamePlatform = { ...host, arch: gameArch };
  const isFragile = needsOlderJava(libraries, gamePlatform);
  const withMods = (runtime: string): string => (isFragile ? olderRuntime(runtime) : runtime);

  let wanted = withMods(runtimeFor(javaVersion.component, gameArch, host));
  java.expectMajor(wanted, javaVersion.majorVersion);
  // The runtime that the game would have without its mods.
  let spare = runtimeFor(gameJavaVersion.component, gameArch, host);
  java.expectMajor(spare, gameJavaVersion.majorVersion);
  if (chosen && canonicalRuntimeComponent(chosen) !== javaVersion.component) {
    const plain = runtimeFor(chosen, gameArch, host);
    const runtime = withMods(plain);
    // Ignores a chosen runtime that is too old: it was chosen for an earlier version of the game.
    // If either Java version is unknown, the choice counts.
    const major = await java.findMajor(runtime);
    if (major === null || !(major < javaVersion.majorVersion)) {
      wanted = runtime;
      spare = plain;
    }
  }
  const present = [wanted, spare].find((runtime) => java.isInstalled(runtime));
  if (present === spare && isOlderRuntime(wanted)) {
    const installed = java.getInstalledVersion(spare);
    const limit = brokenSince(gamePlatform);
    if (installed && compareJavaVersions(installed, limit) < 0) wanted = spare;
  }
  return { wanted, present };
}

/** Names the runtime of a Java component on this machine. `gameArch` is the game's architecture. */
function runtimeFor(component: string, gameArch: string, host: Platform): string {
  const name = canonicalRuntimeComponent(component);
  return runsIntelPrograms(host) && gameArch === 'x64' ? intelRuntime(name) : name;
}
