import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { statusAtOnce } from '../../base/files/status.ts';
import { platformInfo } from '../../base/platform-info.ts';

const JAVA = platformInfo.isWindows ? 'javaw.exe' : 'java';

/** Where Java lies in a chosen folder: that of an installation, its "bin", or a bundle of macOS. */
const PLACES = [path.join('bin', JAVA), JAVA, path.join('Contents', 'Home', 'bin', JAVA)];

/** The Java executable that the player chose for an instance, whether it exists or not. */
export function customJavaPath({ javaPath }: Pick<InstanceRecord, 'javaPath'>): string | undefined {
  // Windows copies a path in quotation marks.
  const chosen = javaPath?.trim().replace(/^(["'])(.*)\1$/, '$2');
  if (!chosen || !statusAtOnce(chosen)?.isDirectory()) return chosen || undefined;
  const files = PLACES.map((place) => path.join(chosen, place));
  return files.find((file) => statusAtOnce(file)?.isFile()) ?? files[0];
}
