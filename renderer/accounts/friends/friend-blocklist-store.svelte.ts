import { SvelteSet } from 'svelte/reactivity';
import { api } from '../../base/api.ts';
import { answerOf } from '../service-answer.ts';

/** Whom the player has blocked. The lists and notices of friends and requests leave them out. */
class FriendBlocklistStore {
  readonly #blocked = new SvelteSet<string>();
  #isKnown = false;
  #resets = 0;

  /** True once the list has been loaded. A reset makes it false again. */
  get isKnown(): boolean {
    return this.#isKnown;
  }

  isBlocked(profileId: string): boolean {
    return this.#blocked.has(profileId);
  }

  /** After a failure, the last known list stays. */
  async refresh({ force = false } = {}): Promise<void> {
    const resets = this.#resets;
    const { data, notModified } = await answerOf(
      api.friends.blocklist(force ? { force } : undefined),
    );
    if (resets !== this.#resets || !data) return;
    // A cached list (`notModified`) may be empty simply because the service hasn't sent one yet.
    if (!notModified) this.#isKnown = true;
    this.#blocked.clear();
    for (const profileId of data) this.#blocked.add(profileId);
  }

  reset(): void {
    this.#resets++;
    this.#isKnown = false;
    this.#blocked.clear();
  }
}

export const friendBlocklistStore = new FriendBlocklistStore();
