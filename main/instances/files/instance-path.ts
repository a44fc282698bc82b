import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instances/Files');

/**
 * Returns the absolute path for a path relative to the instance folder, as pages send it. An empty
 * path means the folder itself. Null for a path that leads out of the folder.
 */
export function resolveInInstance(
  { directory }: Pick<InstanceRecord, 'directory'>,
  subPath: string,
): string | null {
  return resolveInside(directory, subPath);
}

/** Like `resolveInInstance`, but for any folder, and null for the folder itself. */
export function resolveBelow(folder: string, subPath: string): string | null {
  const resolved = resolveInside(folder, subPath);
  return resolved === path.resolve(folder) ? null : resolved;
}

function resolveInside(folder: string, subPath: string): string | null {
  const root = path.resolve(folder);
  const resolved = path.resolve(root, subPath);
  if (isInsidePath(resolved, root)) return resolved;
  log.warn('Path traversal attempt blocked:', subPath);
  return null;
}
