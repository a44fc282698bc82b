import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instances/Files');

/**
 * The absolute path for one that a page gives, which starts from the instance folder; an empty one is
 * the folder itself. Null for a path that leads out of it.
 */
export function resolveInInstance(
  { directory }: Pick<InstanceRecord, 'directory'>,
  subPath: string,
): string | null {
  return resolveInside(directory, subPath);
}

/** The full path of something below any folder. Null for one that leads out, and for the folder. */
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
