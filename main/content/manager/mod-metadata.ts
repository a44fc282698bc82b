import type { GameType } from '../../../bridge/game-types.ts';

/** What a jar tells of itself. Libraries lie among the mods, but are none. */
export type ModMetadata = { kind: 'mod'; metadata: ModInfo } | { kind: 'library' | 'unknown' };

export interface ModInfo {
  id: string;
  /** The id when the mod has no name. */
  name: string;
  /** Empty when the mod names none. */
  version: string;
  description?: string;
  authors: string[];
  homepage?: string;
  /** Inside the jar. */
  iconPath?: string;
  loader: GameType;
  /** Of further mods that the jar provides or contains. */
  additionalIds: string[];
}
