/*
 * Reads and writes the JSON file that holds each account's recently played entries. Reading checks
 * the whole content first, then turns each stored entry into a full one; writing does the reverse
 * and replaces all lists at once. Two fields, `type` and `pinned`, are left out of the file and
 * worked out again on reading. Neither direction throws on a bad or unreachable file: problems are
 * logged, so callers can't tell a failed save from a good one.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { QuickplayEntry, QuickplayType } from '../../../bridge/records/quickplay.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Quickplay');

/**
 * A file with another version number counts as unusable, so raising this drops the stored lists
 * unless the reader learns the old format.
 */
const VERSION = 2;

/**
 * Typed as `unknown` so that `includes` accepts an unchecked value.
 */
const TYPES: readonly unknown[] = ['singleplayer', 'multiplayer', 'realms'];

/** The recently played worlds and servers of each account. */
export type QuickplayLists = Map<string, QuickplayEntry[]>;

type StoredEntry = Omit<QuickplayEntry, 'type' | 'pinned'>;

interface QuickplayFile {
  quickPlayData: Record<string, StoredEntry[]>;
  version: typeof VERSION;
}

export function toQuickplayType(text: unknown): QuickplayType | undefined {
  return TYPES.includes(text) ? (text as QuickplayType) : undefined;
}

/** A file that can't be used counts as empty, and the next save replaces it. */
export function readQuickplayFile(file: string): QuickplayLists {
  try {
    // A missing file is normal before the first save, so it gives empty lists without a warning.
    if (!existsSync(file)) return new Map();
    const content: unknown = JSON.parse(readFileSync(file, 'utf8'));
    // The check is all or nothing: one malformed entry in one account discards the lists of all
    // accounts.
    if (isQuickplayFile(content)) {
      const lists = Object.entries(content.quickPlayData);
      return new Map(lists.map(([account, entries]) => [account, entries.map(fromStored)]));
    }
    log.warn('Invalid quickplay file format, skipping load');
  } catch (error) {
    log.warn('Failed to load quickplay data:', error);
  }
  return new Map();
}

export function writeQuickplayFile(file: string, lists: QuickplayLists): void {
  const data = [...lists].map(([account, entries]) => [account, entries.map(toStored)] as const);
  const content: QuickplayFile = { quickPlayData: Object.fromEntries(data), version: VERSION };
  try {
    writeJsonAtomic(file, content);
  } catch (error) {
    log.warn('Failed to save quickplay data:', error);
  }
}

/**
 * `pinned` survives only through `pinnedIndex`, so a pinned entry without an index comes back
 * unpinned.
 */
function toStored({ type: _type, pinned: _pinned, ...stored }: QuickplayEntry): StoredEntry {
  return stored;
}

function fromStored(stored: StoredEntry): QuickplayEntry {
  // An unknown or missing stored type falls back to the id: 'play.example.net' becomes
  // multiplayer, 'New World' singleplayer.
  const type = toQuickplayType(stored.javaInstance?.game?.type) ?? typeFromId(stored.id);
  return { ...stored, type, pinned: stored.pinnedIndex !== undefined };
}

/** Guesses a type that isn't stored. Addresses have points or colons, but a world's id may, too. */
function typeFromId(id: string): QuickplayType {
  return /[.:]/.test(id) ? 'multiplayer' : 'singleplayer';
}

function isQuickplayFile(value: unknown): value is QuickplayFile {
  return (
    isJsonObject(value) &&
    value.version === VERSION &&
    isJsonObject(value.quickPlayData) &&
    Object.values(value.quickPlayData).every(
      (entries) => Array.isArray(entries) && entries.every(isStoredEntry),
    )
  );
}

/**
 * Checks just the fields that every entry must have. `javaInstance` may be absent, which
 * `fromStored` allows for with its optional chaining.
 */
function isStoredEntry(value: unknown): value is StoredEntry {
  return (
    isJsonObject(value) &&
    typeof value.id === 'string' &&
    typeof value.name === 'string' &&
    typeof value.epochLastPlayedTimeMs === 'number' &&
    typeof value.source === 'string'
  );
}
