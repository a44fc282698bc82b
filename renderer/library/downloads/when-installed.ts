import { downloadsStore } from './downloads-store.svelte.ts';

/**
 * Waits until the running installation of an instance has ended, and returns whether it succeeded.
 * Call this only while one is running: otherwise, it waits for the next one.
 */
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
