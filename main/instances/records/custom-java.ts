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
 * Returns the Java that the player chose, or undefined if it is too old for the game. A Java of
 * unknown version is accepted, and so is any Java if the game needs only Java 8.
 */
export function customJavaFor(
  instance: Pick<InstanceRecord, 'javaPath'>,
  {
    javaVersion,
    gameJavaVersion = javaVersion,
  }: Pick<ResolvedVersion, 'javaVersion' | 'gameJavaVersion'>,
): string | undefined {
  const executable = customJavaPath(instance);
  const needed = gameJavaVersion.majorVersion;
  const major = executable && needed > 8 ? majorVersionOf(executable) : null;
  if (major === null || major >= needed) return executable;
  log.info(`Passing over ${executable}: it is Java ${major}, and the game needs Java ${needed}`);
  return undefined;
}

function majorVersionOf(executable: string): number | null {
  try {
    const home = path.dirname(path.dirname(realpathSync(executable)));
    const release = readFileSync(path.join(home, 'release'), 'utf8');
    const [, version = ''] = /^JAVA_VERSION="?([^"\s]+)/m.exec(release) ?? [];
    return javaMajorFromVersionName(version);
  } catch {
    // Not every Java has a `release` file.
    return null;
  }
}
