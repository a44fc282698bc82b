import type { GameType } from '../game-types.ts';

/** "tarnwick3" is the previous major version of this launcher, "prism" also stands for MultiMC. */
export type ImportSourceId = 'official' | 'tarnwick3' | 'curseforge' | 'modrinth' | 'prism';

export type ImportReason =
  | 'rolling'
  | 'version-unreadable'
  | 'version-not-found'
  | 'unreadable'
  | 'no-version'
  | 'unknown-loader'
  | 'not-installed'
  | 'quarantined';

export type ImportBadge = { kind: 'own-folder' } | { kind: 'mods'; count: number };

/** An instance or profile of another launcher, whether or not it can be imported. */
export interface ImportItem {
  id: string;
  name: string;
  gameType: GameType;
  minecraftVersion: string;
  importable: boolean;
  /** Why the item isn't importable. */
  reason?: ImportReason;
  icon?: string;
  badges: ImportBadge[];
  /** The item has no game folder of its own: it uses the one that its launcher's profiles share. */
  sharesGameDir: boolean;
  /** The profile's own game folder. Only "official" and "tarnwick3" have this and the next two fields. */
  gameDir?: string | null;
  /** Equal for profiles that play in the same folder. */
  gameDirKey?: string | null;
  lastUsed?: string;
}

export interface ImportList {
  items: ImportItem[];
  error?: string;
}

export interface ImportSelection {
  id: string;
  /** If empty, the item's own name is used. */
  name: string;
  /** Moves the game files instead of copying them. Only one selection per import can have this. */
  move?: boolean;
}

export type ImportRunResult =
  | { id: string; success: true; instanceId: string }
  /** Some failures have a `code`, such as "ENOSPC", "VERSION_NOT_FOUND" or "unreadable". */
  | { id: string; success: false; error: string; code?: string };

export type ImportPhase = 'version' | 'gamedata' | 'finalizing';

export interface ImportProgress {
  source: ImportSourceId;
  id: string;
  name: string;
  /** Which of the selected instances is being imported, counted from 1. */
  current: number;
  total: number;
  phase: ImportPhase;
  /** The entry being copied, or a version id. */
  detail?: string;
}

/** What an import would copy from a game folder that several profiles share. */
export interface SharedGameDirAnalysis {
  /** By item id. */
  perItemBytes: Record<string, number>;
  /** Top-level entries of the folder, largest first. */
  categories: { name: string; bytes: number }[];
  /** The free space on the drive with the instances; 0 when unknown. */
  freeBytes: number;
  canMove: boolean;
}

export type PreviousVersionDetection = { found: true; dir: string } | { found: false; dir: null };
