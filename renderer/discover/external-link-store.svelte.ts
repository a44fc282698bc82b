import { api } from '../base/api.ts';

/** Asks the user before a link in a description or changelog is opened. */
class ExternalLinkStore {
  #isOpen = $state(false);
  #url = $state<string | null>(null);

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get url(): string | null {
    return this.#url;
  }

  open(url: string): void {
    this.#url = url;
    this.#isOpen = true;
  }

  confirm(): void {
    const url = this.#url;
    this.cancel();
    if (url) void api.system.openExternal(url);
  }

  cancel(): void {
    this.#isOpen = false;
    this.#url = null;
  }
}

export const externalLinkStore = new ExternalLinkStore();
