import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorCode } from '../../base/errors.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { toDataUrl } from '../icons/image-format.ts';

const log = createLogger('Quickplay');

/** Far more than the game's own icons need, which have 64 by 64 pixels. */
const MAX_ICON_BYTES = 1024 ** 2;

/** The picture of a world as a data URL; null when it has none, or a much too large one. */
export async function readWorldIcon(
  { directory }: InstanceRecord,
  worldName: string,
): Promise<string | null> {
  const icon = path.resolve(directory, 'saves', worldName, 'icon.png');
  if (!isInsidePath(icon, directory)) return null;
  try {
    if ((await stat(icon)).size > MAX_ICON_BYTES) return null;
    return toDataUrl('image/png', await readFile(icon)) ?? null;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') log.warn(`Failed to read ${icon}:`, error);
    return null;
  }
}
