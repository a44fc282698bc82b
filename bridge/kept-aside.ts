import type { ContentItem } from './records/content.ts';
import type { InstanceRecord } from './records/instances.ts';
import { compareVersionStrings } from './version-compare.ts';

const MODS = 'mods/';

/**
 * Whether the player only keeps an item, below the folder for mods where the game doesn't look, as in
 * "mods/old". It is listed, and for all else it isn't installed.
 */
export function isKeptAside(
  { gameType, minecraftVersion }: Pick<InstanceRecord, 'gameType' | 'minecraftVersion'>,
  { filePath }: Pick<ContentItem, 'filePath'>,
): boolean {
  const folder = filePath.slice(MODS.length, Math.max(0, filePath.lastIndexOf('/')));
  if (!filePath.startsWith(MODS) || folder === '') return false;
  switch (gameType) {
    case 'quilt':
    // Nobody knows where these look.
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
