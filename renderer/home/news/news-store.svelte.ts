import { untrack } from 'svelte';
import type { NewsEntry } from '../../../bridge/records/news.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { api } from '../../base/api.ts';
import { createAsyncResource } from '../../base/network/async-resource.svelte.ts';
import { remoteConfigStore } from '../dashboard/remote-config-store.svelte.ts';

export interface NewsItem {
  id: string;
  title: string;
  excerpt: string;
  /** The date as the feed writes it. It must be formatted before it is shown. */
  date: string;
  category: string;
  tag?: string;
  thumbnail?: string;
  /** The address of the whole article. */
  url?: string;
}

/** The launcher's news, for the dashboard and the panel beside the pages. */
class NewsStore {
  readonly #feed = createAsyncResource({
    name: 'news',
    ttlMs: 15 * 60_000,
    fetch: async () => {
      this.#address = remoteConfigStore.newsUrl;
      const { entries } = await api.news.fetch(this.#address);
      const whole = Array.isArray(entries)
        ? entries.filter((entry) => entry?.id && entry.title)
        : [];
      return uniqueBy(whole.map(toNewsItem), ({ id }) => id);
    },
  });
  /** The `newsUrl` of the last request; null before the first one. */
  #address: string | undefined | null = null;

  constructor() {
    // Loads the news again if the configuration arrives later and changes `newsUrl`.
    $effect.root(() => {
      $effect(() => {
        const { newsUrl } = remoteConfigStore;
        if (this.#address !== null && this.#address !== newsUrl) untrack(() => this.retryNow());
      });
    });
  }

  /** In the feed's order, the newest first. */
  get items(): readonly NewsItem[] {
    return this.#feed.data ?? [];
  }

  get hero(): NewsItem | undefined {
    return this.items[0];
  }

  get isLoading(): boolean {
    return this.#feed.isLoading;
  }

  get error(): string | null {
    return this.#feed.error;
  }

  /** False once a request has shown that this build has no address for the news service. */
  get hasService(): boolean {
    return this.#feed.hasService;
  }

  /** Does nothing while the news are less than a quarter of an hour old. */
  load(): Promise<void> {
    return this.#feed.load();
  }

  retryNow(): void {
    this.#feed.retryNow();
  }
}

export const newsStore = new NewsStore();

function toNewsItem(entry: NewsEntry): NewsItem {
  const { id, title, text, date, category, tag, playPageImage, newsPageImage, readMoreLink } =
    entry;
  return {
    id,
    title,
    excerpt: text,
    date,
    category,
    tag: tag || undefined,
    thumbnail: playPageImage?.url || newsPageImage?.url || undefined,
    url: readMoreLink && readMoreLink !== '#' ? readMoreLink : undefined,
  };
}
