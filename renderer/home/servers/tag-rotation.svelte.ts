import { onMount } from 'svelte';
import { themeStore } from '../../base/theme/theme-store.svelte.ts';

const STEP_MS = 5000;

/** Each step shows the next tag of the servers in a block. Create it in the block. */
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
