/*
 * Loads and saves a handful of preferences in local storage, under keys gathered in one table.
 * Each load function turns a missing entry into a default, so callers never get null. Flags and
 * JSON go through the helpers of `local-storage.ts`; plain texts are read and written here.
 */
import { readFlag, readJson, writeFlag } from './local-storage.ts';

/** Some keys in local storage. Other preferences have theirs in the files that use them. */
export const STORAGE_KEYS = {
  THEME: 'theme',
  COLOR_THEME: 'colorTheme',
  LIBRARY_VIEW: 'libraryView',
  LIBRARY_SORT: 'librarySort',
  HIDE_DEFAULT_INSTANCES: 'hideDefaultInstances',
  DISMISSED_SUGGESTIONS: 'dismissedModSuggestions',
  SPEED_FORMAT: 'speedFormat',
  HAS_FIRST_RUN_COMPLETED: 'hasFirstRunCompleted',
} as const;

export type LibraryView = 'grid' | 'list';
export type LibrarySort = 'lastPlayed' | 'name' | 'playtime';

export function loadStoredTheme(): string {
  // The stored text isn't compared with a list of themes, so a caller can get an unknown name.
  return localStorage.getItem(STORAGE_KEYS.THEME) || 'dark';
}

export function loadStoredColorTheme(): string {
  return localStorage.getItem(STORAGE_KEYS.COLOR_THEME) || 'tarnwk';
}

export function loadLibraryView(): LibraryView {
  // Any text other than "list" counts as the grid, also a missing one.
  return localStorage.getItem(STORAGE_KEYS.LIBRARY_VIEW) === 'list' ? 'list' : 'grid';
}

export function saveLibraryView(view: LibraryView): void {
  localStorage.setItem(STORAGE_KEYS.LIBRARY_VIEW, view);
}

export function loadLibrarySort(): LibrarySort {
  const stored = localStorage.getItem(STORAGE_KEYS.LIBRARY_SORT);
  // "lastPlayed" needs no test of its own, because it is also the default.
  return stored === 'name' || stored === 'playtime' ? stored : 'lastPlayed';
}

export function saveLibrarySort(sort: LibrarySort): void {
  localStorage.setItem(STORAGE_KEYS.LIBRARY_SORT, sort);
}

export function loadHideDefaultInstances(): boolean {
  return readFlag(STORAGE_KEYS.HIDE_DEFAULT_INSTANCES, false);
}

export function saveHideDefaultInstances(hide: boolean): void {
  writeFlag(STORAGE_KEYS.HIDE_DEFAULT_INSTANCES, hide);
}

export function loadDismissedSuggestions(): string[] {
  const stored = readJson(STORAGE_KEYS.DISMISSED_SUGGESTIONS);
  // Damaged JSON arrives as null and gives an empty list. Entries that aren't texts are dropped:
  // ["a", 3] becomes ["a"].
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}

export function saveDismissedSuggestions(ids: readonly string[]): void {
  // This replaces the whole list, so `ids` must also hold the earlier dismissals.
  localStorage.setItem(STORAGE_KEYS.DISMISSED_SUGGESTIONS, JSON.stringify(ids));
}

/** Returns whether the user has closed the early-access notice of the first start. */
export function loadFirstRunCompleted(): boolean {
  return readFlag(STORAGE_KEYS.HAS_FIRST_RUN_COMPLETED, false);
}

export function saveFirstRunCompleted(completed: boolean): void {
  writeFlag(STORAGE_KEYS.HAS_FIRST_RUN_COMPLETED, completed);
}
