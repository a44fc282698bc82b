import { downloadsStore } from './downloads-store.svelte.ts';

/**
 * Goes on once an instance that is being installed is ready, unless its installation fails. Answers
 * the function that calls it off.
 */
export function whenInstalled(instanceId: string, goOn: () => void): () => void {
  const status = downloadsStore.getInstanceDownload(instanceId)?.status;
  if (status === 'completed') goOn();
  if (status === 'completed' || status === 'error') return () => {};

  const subscriptions = [
    downloadsStore.onCompletion((completedId) => {
      if (completedId !== instanceId) return;
      stop();
      goOn();
    }),
    downloadsStore.onFailure((failedId) => {
      if (failedId === instanceId) stop();
    }),
  ];
  const stop = () => subscriptions.forEach((unsubscribe) => unsubscribe());
  return stop;
}
