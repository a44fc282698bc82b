import { downloadsStore } from './downloads-store.svelte.ts';

/** Waits until the installation of an instance has ended, and returns whether it succeeded. */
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
