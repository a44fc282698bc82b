import type { GameType } from '../../../bridge/game-types.ts';

/** What a jar says about itself. Libraries also lie in the mods folder, but aren't mods. */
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
  /** The ids of further mods that the jar provides or contains. */
  additionalIds: string[];
}
