import { onMount } from 'svelte';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';

const STEP_MS = 5000;

/** Counts up every few seconds, so that servers show their next tag. Create it in a component. */
export class TagRotation {
  #steps = $state(0);

  constructor() {
    onMount(() => {
      if (themeStore.performanceMode) return undefined;
      const timer = setInterval(() => this.#steps++, STEP_MS);
      return () => clearInterval(timer);
    });
  }

  get steps(): number {
    return this.#steps;
  }
}
