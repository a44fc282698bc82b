/*
 * Starts what the main window needs in the background and gathers the functions that end it.
 * Loading isn't awaited, so the caller gets its function back at once and the stores fill in
 * later. The lock for the news is requested first, then the listeners and loads begin.
 */
import { hostsTamperStore } from '../../base/background/hosts-tamper-store.svelte.ts';
import { threatStore } from '../../base/background/threat-store.svelte.ts';
import { watchUnsavedSettings } from '../../base/background/unsaved-settings.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { featureFlagStore } from '../../base/features/feature-flag-store.svelte.ts';
import { programInfo } from '../../base/program-info.svelte.ts';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';
import { contentUpdatesStore } from '../../discover/content-updates-store.svelte.ts';
import { welcomeImportStore } from '../../home/welcome/welcome-import-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { followNews } from './follow-news.ts';
import { takeNewsTurn } from './news-turn.ts';
import { showStartNotices } from './start-notices.ts';

/**
 * Starts the stores that the whole window needs, without waiting for their data. Returns the
 * function that stops listening.
 */
export function startStores(): () => void {
  // Steals the lock from a window that holds it, which then stops following the news. It isn't
  // among `ends`: the lock is kept until the page is closed.
  takeNewsTurn();
  const ends = [followNews(), watchUnsavedSettings()];

  void programInfo.load();
  void featureFlagStore.load();
  void threatStore.initialize();
  void hostsTamperStore.initialize();
  themeStore.applyLowEndDefaults().catch((error: unknown) => {
    console.warn('The look was not fitted to this machine:', error);
  });
  void showStartNotices();
  void welcomeImportStore.initialize();

  // A completed download has the content updates of that id checked again.
  ends.push(
    updaterStore.initialize(),
    downloadsStore.onCompletion((id) => void contentUpdatesStore.checkAgain(id, { force: true })),
  );
  return () => ends.forEach((end) => end());
}
