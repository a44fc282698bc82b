import { onDestroy } from 'svelte';
import { networkStatusStore } from '../network/network-status-store.svelte.ts';

/**
 * Remembers the address of a picture that failed to load, until the machine is online again: then
 * the picture is tried once more. Create it in a component's script, as it uses `onDestroy`.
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
