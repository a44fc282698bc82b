/*
 * Lays the stored overrides over the defaults in `FEATURE_FLAGS`. Reads need no waiting: until
 * `load` succeeds, flags show their defaults, apart from those set meanwhile.
 */
import { FEATURE_FLAGS } from '../../../bridge/feature-flags.ts';
import { api } from '../api.ts';

/** Switches for developers. The settings keep those that differ from their default. */
export class FeatureFlagStore {
  #overrides = $state.raw<Readonly<Record<string, boolean>>>({});
  #loaded = $state(false);

  get loaded(): boolean {
    return this.#loaded;
  }

  get hasOverrides(): boolean {
    return FEATURE_FLAGS.some(({ id }) => this.isOverridden(id));
  }

  enabled(id: string): boolean {
    // A stored false must win over a default of true, hence `??` and not `||`.
    return this.#overrides[id] ?? defaultOf(id);
  }

  isOverridden(id: string): boolean {
    return this.#overrides[id] !== undefined;
  }

  /**
   * A failure leaves `#loaded` false, so the next call tries again.
   */
  async load(): Promise<void> {
    if (this.#loaded) return;
    try {
      this.#overrides = { ...(await api.settings.getAll()).featureFlags };
      this.#loaded = true;
    } catch (error) {
      console.warn('The feature flags are unknown until they are loaded again:', error);
    }
  }

  /** Null returns the flag to its default. */
  async set(id: string, value: boolean | null): Promise<void> {
    const { [id]: _, ...others } = this.#overrides;
    this.#overrides = value === null ? others : { ...others, [id]: value };
    await api.settings.set({ featureFlags: { [id]: value } });
  }

  async toggle(id: string): Promise<void> {
    const value = !this.enabled(id);
    // With a default of false, the first toggle stores true. The second would store false, equal
    // to the default, so it sends null instead.
    await this.set(id, value === defaultOf(id) ? null : value);
  }
}

function defaultOf(id: string): boolean {
  return FEATURE_FLAGS.find((flag) => flag.id === id)?.default ?? false;
}

export const featureFlagStore = new FeatureFlagStore();
