import { onDestroy } from 'svelte';
import { networkStatusStore } from '../network/network-status-store.svelte.ts';

/**
 * Remembers which address gave no picture. Another one gets its own try, and all get a new one once
 * the machine is online again. Create it in the component.
 */
export class FailedAddress {
  #address = $state<string>();

  constructor() {
    onDestroy(networkStatusStore.onReconnect(() => (this.#address = undefined)));
  }

  is(address: string): boolean {
    return this.#address === address;
  }

  note(address: string): void {
    this.#address = address;
  }
}
