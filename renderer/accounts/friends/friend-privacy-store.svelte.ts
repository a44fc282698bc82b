import type { FriendsAttributes } from '../../../bridge/records/friends.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';
import { answerOf } from '../service-answer.ts';

const DEFAULTS: FriendsAttributes = { friends: 'ENABLED', acceptInvites: 'ENABLED' };

/** What the active account lets other players see and do. */
class FriendPrivacyStore {
  #attributes = $state.raw(DEFAULTS);
  #loaded = $state(false);
  #busy = $state(false);
  #isKnown = false;
  #resets = 0;

  /** The player has a friends list, and appears in their friends' lists. */
  get participate(): boolean {
    return this.#attributes.friends === 'ENABLED';
  }

  /** Others may send friend requests. */
  get acceptInvites(): boolean {
    return this.#attributes.acceptInvites === 'ENABLED';
  }

  /** `load` has ended since the last reset, even if it failed. */
  get loaded(): boolean {
    return this.#loaded;
  }

  /** The service has answered since the last reset. */
  get isKnown(): boolean {
    return this.#isKnown;
  }

  /** A change is on its way. */
  get busy(): boolean {
    return this.#busy;
  }

  async load(): Promise<void> {
    const resets = this.#resets;
    const { data } = await answerOf(api.friends.getAttributes());
    if (resets !== this.#resets) return;
    // A change that is still on its way to the service is newer than this answer.
    if (data && !this.#busy) this.#takeOver(data);
    this.#loaded = true;
  }

  /** Returns whether the service took the change. */
  setParticipate(participate: boolean): Promise<boolean> {
    return this.#update({ friends: participate ? 'ENABLED' : 'DISABLED' });
  }

  setAcceptInvites(accept: boolean): Promise<boolean> {
    return this.#update({ acceptInvites: accept ? 'ENABLED' : 'DISABLED' });
  }

  reset(): void {
    this.#resets++;
    this.#attributes = DEFAULTS;
    this.#loaded = false;
    this.#busy = false;
    this.#isKnown = false;
  }

  /** Shows the change at once, and undoes it if the service refuses. */
  async #update(change: Partial<FriendsAttributes>): Promise<boolean> {
    const resets = this.#resets;
    const before = this.#attributes;
    this.#attributes = { ...before, ...change };
    this.#busy = true;
    const { data } = await answerOf(api.friends.setAttributes(change));
    if (resets !== this.#resets) return false;
    this.#busy = false;
    if (data) {
      this.#takeOver(data);
      return true;
    }
    this.#attributes = before;
    showAlert({
      type: 'error',
      title: m.common_error(),
      message: m.friends_state_generic_error(),
    });
    return false;
  }

  #takeOver(attributes: FriendsAttributes): void {
    this.#attributes = attributes;
    this.#isKnown = true;
  }
}

export const friendPrivacyStore = new FriendPrivacyStore();
