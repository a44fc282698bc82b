import { intelRuntime } from '../../../bridge/intel-runtimes.ts';
import type {
  JavaVersionReference,
  ResolvedVersion,
} from '../../../bridge/records/version-json.ts';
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
  const { javaVersion, gameJavaVersion = javaVersion } = version;
  const nameFor = (asked: JavaVersionReference, libraries = version.libraries): string => {
    const name = runtimeFor({ ...version, javaVersion: asked, libraries }, host);
    java.expectMajor(name, asked.majorVersion);
    return name;
  };

  let wanted = nameFor(javaVersion);
  // The runtime that the game would have without its mods.
  let spare = nameFor(gameJavaVersion, []);
  if (chosen && canonicalRuntimeComponent(chosen) !== javaVersion.component) {
    const named = { ...version, javaVersion: { component: chosen } };
    const runtime = runtimeFor(named, host);
    // Ignores a chosen runtime that is too old: it was chosen for an earlier version of the game.
    // If either Java version is unknown, the choice counts.
    const major = await java.findMajor(runtime);
    if (major === null || !(major < javaVersion.majorVersion)) {
      wanted = runtime;
      spare = runtimeFor({ ...named, libraries: [] }, host);
    }
  }
  const present = [wanted, spare].find((runtime) => java.isInstalled(runtime));
  if (present === spare && isOlderRuntime(wanted)) {
    const installed = java.getInstalledVersion(spare);
    const limit = brokenSince({ ...host, arch: version.gameArch });
    if (installed && compareJavaVersions(installed, limit) < 0) wanted = spare;
  }
  return { wanted, present };
}

interface GameNeeds extends Pick<ResolvedVersion, 'gameArch' | 'libraries'> {
  javaVersion: Pick<JavaVersionReference, 'component'>;
}

/** The name that a version's runtime has on this machine. */
function runtimeFor({ javaVersion, gameArch, libraries }: GameNeeds, host: Platform): string {
  const named = canonicalRuntimeComponent(javaVersion.component);
  const isFragile = needsOlderJava(libraries, { ...host, arch: gameArch });
  const component = isFragile ? olderRuntime(named) : named;
  return runsIntelPrograms(host) && gameArch === 'x64' ? intelRuntime(component) : component;
}
