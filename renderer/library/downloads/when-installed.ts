import { downloadsStore } from './downloads-store.svelte.ts';

/** Returns whether an instance is ready, once the installation that is under way has ended. */
export function whenInstalled(instanceId: string): Promise<boolean> {
  return new Promise((resolve) => {
    const end = (endedId: string, isReady: boolean) => {
      if (endedId !== instanceId) return;
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve(isReady);
    };
    const subscriptions = [
      downloadsStore.onCompletion((id) => end(id, true)),
      downloadsStore.onFailure((id) => end(id, false)),
    ];
  });
}
