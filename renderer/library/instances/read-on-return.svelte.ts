import { untrack } from 'svelte';
import { wasFolderOpened } from './open-instance-folder.ts';

interface ShownFiles {
  instanceId: string;
  isReading: boolean;
  read: () => void;
}

/**
 * Reads a tab's files again when the player returns to the window after opening the instance's
 * folder. Waits until an earlier reading has ended. Must be called in the tab's component.
 */
export function readOnReturn(shown: () => ShownFiles): void {
  let isDue = $state(false);
  $effect(() => {
    const note = () => {
      if (wasFolderOpened(shown().instanceId)) isDue = true;
    };
    window.addEventListener('focus', note);
    return () => window.removeEventListener('focus', note);
  });
  $effect(() => {
    if (!isDue || shown().isReading) return;
    isDue = false;
    untrack(() => shown().read());
  });
}
