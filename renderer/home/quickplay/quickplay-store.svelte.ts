import { untrack } from 'svelte';
import type { QuickplayEntry } from '../../../bridge/records/quickplay.ts';
import { api } from '../../base/api.ts';
import { stripFormattingCodes } from '../../base/formats/formatting-codes.ts';

/** How long the bar takes to slide away. */
const SLIDE_MS = 350;

/** The worlds and servers that the active account played last, in the back end's order. */
export class QuickplayStore {
  #entries = $state.raw<readonly QuickplayEntry[]>([]);
  #shouldAnimate = $state(false);
  /** The account whose entries are shown or loading; undefined until `showAccount` is called. */
  #accountId: string | null | undefined;
  /** Grows with each change of account, so that late answers for an earlier account are dropped. */
  #lastChange = 0;
  #isSubscribed = false;

  get entries(): readonly QuickplayEntry[] {
    return this.#entries;
  }

  /** Whether the bar should slide in or away: when the account changes, but not on updates. */
  get shouldAnimate(): boolean {
    return this.#shouldAnimate;
  }

  clearAnimation(): void {
    this.#shouldAnimate = false;
  }

  /** Shows the account's entries, or none for null. Does nothing if the account is the same. */
  showAccount(accountId: string | null): Promise<void> {
    return untrack(() => this.#showAccount(accountId));
  }

  async #showAccount(accountId: string | null): Promise<void> {
    if (accountId === this.#accountId) return;
    this.#accountId = accountId;
    const change = ++this.#lastChange;
    this.#followUpdates();

    if (this.#entries.length > 0) {
      this.#shouldAnimate = true;
      this.#entries = [];
      if (accountId !== null) await new Promise((resolve) => setTimeout(resolve, SLIDE_MS));
    }
    if (accountId === null || change !== this.#lastChange) return;

    let entries: readonly QuickplayEntry[] = [];
    try {
      entries = asShown(await api.quickplay.getInstances());
    } catch (error) {
      console.error('[QuickplayStore] Failed to fetch instances:', error);
    }
    if (change !== this.#lastChange) return;
    this.#shouldAnimate = entries.length > 0;
    this.#entries = entries;
  }

  /** Must be called before the first request: otherwise an update could be missed. */
  #followUpdates(): void {
    if (this.#isSubscribed) return;
    this.#isSubscribed = true;
    api.quickplay.onUpdate((entries) => {
      this.#shouldAnimate = false;
      this.#entries = asShown(entries);
    });
  }
}

/** Removes the codes for colours, which the names of worlds may have. */
function asShown(entries: readonly QuickplayEntry[]): QuickplayEntry[] {
  return entries.map((entry) => ({ ...entry, name: stripFormattingCodes(entry.name) || entry.id }));
}

export const quickplayStore = new QuickplayStore();
