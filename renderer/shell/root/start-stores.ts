import { friendsStore } from '../../accounts/friends/friends-store.svelte.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { gameReleaseNotifier } from '../../base/background/game-release-notifier.ts';
import { hostsTamperStore } from '../../base/background/hosts-tamper-store.svelte.ts';
import { migrationStatusStore } from '../../base/background/migration-status-store.svelte.ts';
import { threatStore } from '../../base/background/threat-store.svelte.ts';
import { updaterStore } from '../../base/background/updater-store.svelte.ts';
import { featureFlagStore } from '../../base/features/feature-flag-store.svelte.ts';
import { featureToggleStore } from '../../base/features/feature-toggle-store.svelte.ts';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { joinServerDialogStore } from '../../home/servers/join-server-dialog-store.svelte.ts';
import { welcomeImportStore } from '../../home/welcome/welcome-import-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { installNotifier } from '../../library/downloads/install-notifier.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { showStartNotices } from './start-notices.ts';

/**
 * Sets the stores of the whole window going; the screens follow each as it gets ready. Answers the
 * function that ends what listens to the back end.
 */
export function startStores(): () => void {
  const ends = [migrationStatusStore.initialize()];

  void authStore.initialize();
  void instancesStore.initialize();
  friendsStore.init();
  void featureToggleStore.load();
  void featureFlagStore.load();
  void threatStore.initialize();
  void hostsTamperStore.initialize();
  themeStore.applyLowEndDefaults().catch((error: unknown) => {
    console.warn('The look was not fitted to this machine:', error);
  });
  void showStartNotices();
  void welcomeImportStore.initialize();

  ends.push(
    downloadsStore.initializeListeners(),
    gameStore.initializeListeners(),
    updaterStore.initialize(),
    installNotifier.initializeListeners(),
    joinServerDialogStore.initializeListeners(),
    gameReleaseNotifier.start(),
    downloadsStore.onCompletion((id) => void contentStore.invalidateAndRefresh(id)),
    () => friendsStore.cleanup(),
  );
  return () => ends.forEach((end) => end());
}
