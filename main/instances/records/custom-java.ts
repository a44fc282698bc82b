import { readFileSync, realpathSync } from 'node:fs';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { statusAtOnce } from '../../base/files/status.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { javaMajorFromVersionName } from '../../gamefiles/java/components.ts';

const log = createLogger('Instances/Java');

const JAVA = platformInfo.isWindows ? 'javaw.exe' : 'java';

/** The paths to try if the player chose Java's folder, its "bin" folder, or a macOS bundle. */
const PLACES = [path.join('bin', JAVA), JAVA, path.join('Contents', 'Home', 'bin', JAVA)];

/** The Java executable that the player chose for an instance, whether it exists or not. */
export function customJavaPath({ javaPath }: Pick<InstanceRecord, 'javaPath'>): string | undefined {
  // Windows copies a path in quotation marks.
  const chosen = javaPath?.trim().replace(/^(["'])(.*)\1$/, '$2');
  if (!chosen || !statusAtOnce(chosen)?.isDirectory()) return chosen || undefined;
  const files = PLACES.map((place) => path.join(chosen, place));
  return files.find((file) => statusAtOnce(file)?.isFile()) ?? files[0];
}

/**
 * Returns the Java that the player chose, or undefined if it can't run the game. A Java that says
 * nothing of itself is accepted.
 */
export function customJavaFor(
  instance: Pick<InstanceRecord, 'javaPath'>,
  {
    javaVersion,
    gameJavaVersion = javaVersion,
  }: Pick<ResolvedVersion, 'javaVersion' | 'gameJavaVersion'>,
): string | undefined {
  const executable = customJavaPath(instance);
  const problem = executable && problemOf(readRelease(executable), gameJavaVersion.majorVersion);
  if (!problem) return executable;
  log.info(`Passing over ${executable}: ${problem}`);
  return undefined;
}

function readRelease(executable: string): string {
  try {
    const home = path.dirname(path.dirname(realpathSync(executable)));
    return readFileSync(path.join(home, 'release'), 'utf8');
  } catch {
    // Not every Java has a `release` file.
    return '';
  }
}

/** Tells why a Java with this `release` file can't run a game that needs the version `needed`. */
function problemOf(release: string, needed: number): string | undefined {
  // The game's memory is mostly larger than what a program of 32 bits can have.
  if (/^OS_ARCH="?(?:i\d86|x86)"?\s*$/m.test(release)) return 'it is made for 32 bits';
  const [, version = ''] = /^JAVA_VERSION="?([^"\s]+)/m.exec(release) ?? [];
  const major = javaMajorFromVersionName(version);
  // A game that needs only Java 8 takes any version.
  if (needed <= 8 || major === null || major >= needed) return undefined;
  return `it is Java ${major}, and the game needs Java ${needed}`;
}
