import type { Component } from 'svelte';

/** A component whose code is fetched when it is first needed: the first paint doesn't wait for it. */
export class LazyComponent<Props extends Record<string, unknown> = Record<string, never>> {
  readonly #load: () => Promise<{ default: Component<Props> }>;
  #component = $state.raw<Component<Props>>();
  #isLoading = false;

  constructor(load: () => Promise<{ default: Component<Props> }>) {
    this.#load = load;
  }

  /** Nothing until the code is there; whoever draws it is then drawn anew. */
  get component(): Component<Props> | undefined {
    this.preload();
    return this.#component;
  }

  preload(): void {
    if (this.#isLoading) return;
    this.#isLoading = true;
    this.#load().then(
      (module) => (this.#component = module.default),
      (error: unknown) => {
        this.#isLoading = false;
        console.error('A screen could not be loaded:', error);
      },
    );
  }
}
