/*
 * Launches an instance's game once its installation completes: at once if the download store
 * already reports completion, otherwise through two listeners that are both removed by the first
 * outcome for this instance.
 */
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { api } from '../../base/api.ts';
import { downloadsStore } from '../downloads/downloads-store.svelte.ts';
import { gameStore } from '../games/game-store.svelte.ts';

/** Starts the game of an instance that is being installed, unless the installation fails. */
export function launchWhenInstalled({ id, name }: InstanceRecord): void {
  const status = downloadsStore.getInstanceDownload(id)?.status;
  if (status === 'completed') void gameStore.launchGame(id, name);
  if (status === 'completed' || status === 'error') return;

  const subscriptions = [
    downloadsStore.onCompletion((completedId) => {
      if (completedId !== id) return;
      // Unsubscribing first keeps a later completion of the same instance from starting the game
      // again.
      stop();
      void gameStore.launchGame(id, name);
    }),
    api.instances.onInstallationError(({ instanceId }) => {
      if (instanceId === id) stop();
    }),
  ];
  const stop = () => subscriptions.forEach((unsubscribe) => unsubscribe());
}
