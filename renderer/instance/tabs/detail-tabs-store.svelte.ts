/*
 * Keeps the layout of the tabs in reactive state and in local storage. A move, a toggle or a new
 * default tab is merged into the current layout, normalized and stored, so that the rules of a
 * layout hold after each change; a reset stores the normalized default.
 */
import { readJson } from '../../base/preferences/local-storage.ts';
import {
  normalizeDetailTabsConfig,
  type DetailTabId,
  type DetailTabsConfig,
} from './detail-tabs.ts';

const KEY = 'quenfall-detail-tabs';

/** Which tabs the pages of instances show, in which order, and with which one they open. */
export class DetailTabsStore {
  /**
   * Raw state notices only a new object, so the layout is replaced and not changed in place.
   */
  #config = $state.raw(normalizeDetailTabsConfig(readJson(KEY)));

  readonly visibleTabs: readonly DetailTabId[] = $derived(
    this.#config.order.filter((id) => this.isVisible(id)),
  );

  get config(): DetailTabsConfig {
    return this.#config;
  }

  isVisible(id: DetailTabId): boolean {
    return !this.#config.hidden.includes(id);
  }

  /** `index` is the tab's new place among all tabs. */
  moveTab(id: DetailTabId, index: number): void {
    const { order } = this.#config;
    const place = Math.min(Math.max(index, 0), order.length - 1);
    if (order[place] === id) return;
    // The tab is taken out before it is put in, so `place` is its final index: moving A to 2 in A,
    // B, C, D gives B, C, A, D.
    this.#commit({ order: order.filter((other) => other !== id).toSpliced(place, 0, id) });
  }

  /** The last visible tab can't be hidden. */
  toggleTab(id: DetailTabId): void {
    const { order, hidden } = this.#config;
    const changed = hidden.includes(id) ? hidden.filter((other) => other !== id) : [...hidden, id];
    if (changed.length < order.length) this.#commit({ hidden: changed });
  }

  setDefaultTab(id: DetailTabId): void {
    if (id !== 'console' && this.isVisible(id)) this.#commit({ defaultTab: id });
  }

  reset(): void {
    this.#store(normalizeDetailTabsConfig(null));
  }

  #commit(changes: Partial<DetailTabsConfig>): void {
    this.#store(normalizeDetailTabsConfig({ ...this.#config, ...changes }));
  }

  #store(config: DetailTabsConfig): void {
    this.#config = config;
    localStorage.setItem(KEY, JSON.stringify(config));
  }
}

export const detailTabsStore = new DetailTabsStore();
