import type { ContentItem } from './records/content.ts';
import type { InstanceRecord } from './records/instances.ts';
import { compareVersionStrings } from './version-compare.ts';

const MODS = 'mods/';

/**
 * Whether an item lies in a subfolder of "mods" from which the game loads nothing, such as "mods/old":
 * the player only keeps it there. It is listed, but otherwise counts as not installed.
 */
export function isKeptAside(
  { gameType, minecraftVersion }: Pick<InstanceRecord, 'gameType' | 'minecraftVersion'>,
  { filePath }: Pick<ContentItem, 'filePath'>,
): boolean {
  const folder = filePath.slice(MODS.length, Math.max(0, filePath.lastIndexOf('/')));
  if (!filePath.startsWith(MODS) || folder === '') return false;
  switch (gameType) {
    case 'quilt':
    // For the next three it is unknown which subfolders they load.
    case 'optifine':
    case 'liteloader':
    case 'custom':
      return false;
    case 'forge':
      return folder !== minecraftVersion || compareVersionStrings(minecraftVersion, '1.13') >= 0;
    default:
      return true;
  }
}
