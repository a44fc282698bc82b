import { realpath } from 'node:fs/promises';
import path from 'node:path';

/**
 * The real path of a file or folder, without links. It need not exist yet. Where the drive can't tell, the
 * path stays as it is.
 */
export async function realPlace(target: string): Promise<string> {
  try {
    return await realpath(target);
  } catch {
    const folder = path.dirname(target);
    return path.join(await realpath(folder).catch(() => folder), path.basename(target));
  }
}
