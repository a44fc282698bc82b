export type QuickplayType = 'singleplayer' | 'multiplayer' | 'realms';

/** The world, server or realm that a launch opens in the game. */
export interface QuickplayTarget {
  type: QuickplayType;
  /** A world's folder name, a server's address or a realm's id. */
  identifier: string;
  name: string;
}

/** A world or server that was played recently. */
export interface QuickplayEntry {
  /** A world's folder name or a server's address. */
  id: string;
  name: string;
  type: QuickplayType;
  epochLastPlayedTimeMs: number;
  /** Always "Java". */
  source: string;
  pinned: boolean;
  /** Only while pinned. */
  pinnedIndex?: number;
  customizedIcon?: string;
  /** Shows the first letter of the name over the icon. */
  letterGlyphVisible?: boolean;
  javaInstance?: {
    /** The instance's id. */
    configId: string | null;
    game: { gamemode: string; type: QuickplayType };
  };
}

/** An empty `customizedIcon` removes the entry's own icon. */
export interface QuickplayChanges {
  name?: string;
  customizedIcon?: string;
  letterGlyphVisible?: boolean;
}
