import { onDestroy } from 'svelte';
import { networkStatusStore } from '../network/network-status-store.svelte.ts';

/**
 * Remembers the address whose picture couldn't be loaded, until the machine is online again: then it
 * is tried once more. Create it in the component.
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
