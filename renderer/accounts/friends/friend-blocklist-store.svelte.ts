import { SvelteSet } from 'svelte/reactivity';
import { api } from '../../base/api.ts';
import { answerOf } from '../service-answer.ts';

/** Whom the player has blocked. The lists and notices of friends and requests leave them out. */
class FriendBlocklistStore {
  readonly #blocked = new SvelteSet<string>();
  #refreshed = Promise.resolve();
  #resets = 0;

  /** Resolves once the last refresh has ended. */
  get refreshed(): Promise<void> {
    return this.#refreshed;
  }

  isBlocked(profileId: string): boolean {
    return this.#blocked.has(profileId);
  }

  /** After a failure, the last known list stays. */
  refresh({ force = false } = {}): void {
    this.#refreshed = this.#load(force);
  }

  reset(): void {
    this.#resets++;
    this.#blocked.clear();
  }

  async #load(force: boolean): Promise<void> {
    const resets = this.#resets;
    const { data } = await answerOf(api.friends.blocklist(force ? { force } : undefined));
    if (resets !== this.#resets || !data) return;
    this.#blocked.clear();
    for (const profileId of data) this.#blocked.add(profileId);
  }
}

export const friendBlocklistStore = new FriendBlocklistStore();
