import { friendsStore } from '../../accounts/friends/friends-store.svelte.ts';
import { authStore } from '../../accounts/signin/auth-store.svelte.ts';
import { gameReleaseNotifier } from '../../base/background/game-release-notifier.ts';
import { featureToggleStore } from '../../base/features/feature-toggle-store.svelte.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { installNotifier } from '../../library/downloads/install-notifier.ts';
import { gameStore } from '../../library/games/game-store.svelte.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';

/**
 * Starts telling the player about games, installations and friends, also by desktop notifications.
 * (News articles are in `home/news/`.) Returns the function that stops listening.
 */
export function followNews(): () => void {
  void authStore.initialize();
  void instancesStore.initialize();
  friendsStore.init();
  void featureToggleStore.load();
  const ends = [
    downloadsStore.initializeListeners(),
    gameStore.initializeListeners(),
    installNotifier.initializeListeners(),
    gameReleaseNotifier.start(),
    () => friendsStore.cleanup(),
  ];
  return () => ends.forEach((end) => end());
}
