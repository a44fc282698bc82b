import { realpath } from 'node:fs/promises';
import path from 'node:path';

/**
 * Where something lies, whatever links lead to it; also for what is still to be made. Some drives can't
 * tell: there it is the path itself.
 */
export async function realPlace(target: string): Promise<string> {
  try {
    return await realpath(target);
  } catch {
    const folder = path.dirname(target);
    return path.join(await realpath(folder).catch(() => folder), path.basename(target));
  }
}
