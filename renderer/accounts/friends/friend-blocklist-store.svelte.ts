import { SvelteSet } from 'svelte/reactivity';
import { api } from '../../base/api.ts';
import { answerOf } from '../service-answer.ts';

/** Whom the player has blocked. The lists and notices of friends and requests leave them out. */
class FriendBlocklistStore {
  readonly #blocked = new SvelteSet<string>();
  #resets = 0;

  isBlocked(profileId: string): boolean {
    return this.#blocked.has(profileId);
  }

  /** After a failure, the last known list stays. */
  async refresh({ force = false } = {}): Promise<void> {
    const resets = this.#resets;
    const { data } = await answerOf(api.friends.blocklist(force ? { force } : undefined));
    if (resets !== this.#resets || !data) return;
    this.#blocked.clear();
    for (const profileId of data) this.#blocked.add(profileId);
  }

  reset(): void {
    this.#resets++;
    this.#blocked.clear();
  }
}

export const friendBlocklistStore = new FriendBlocklistStore();
