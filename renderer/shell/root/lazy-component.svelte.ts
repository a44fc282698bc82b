import type { Component } from 'svelte';

// oxlint-disable-next-line typescript/no-explicit-any -- components of one table differ in their properties
type AnyProps = any;

/** A component whose code is fetched when it is first needed: the first paint doesn't wait for it. */
export class LazyComponent {
  readonly #load: () => Promise<{ default: Component<AnyProps> }>;
  readonly #props: () => object;
  #component = $state.raw<Component<AnyProps>>();
  #isLoading = false;

  constructor(load: () => Promise<{ default: Component<AnyProps> }>, props: () => object) {
    this.#load = load;
    this.#props = props;
  }

  /** Undefined until the code is loaded. The page then updates by itself. */
  get component(): Component<AnyProps> | undefined {
    this.preload();
    return this.#component;
  }

  /** The properties to give to the component, with their current values. */
  get props(): object {
    return this.#props();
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

/** `props` returns the component's properties. It is left out if the component needs none. */
export function lazy<Props extends object>(
  load: () => Promise<{ default: Component<Props> }>,
  ...[props]: Record<string, never> extends Props ? [(() => Props)?] : [() => Props]
): LazyComponent {
  return new LazyComponent(load, props ?? (() => ({})));
}
