/*
 * Keeps the news item shown in the article dialog, which counts as open exactly while an item is
 * set.
 */
import type { NewsItem } from './news-store.svelte.ts';

class NewsArticleDialogStore {
  #item = $state.raw<NewsItem>();

  get isOpen(): boolean {
    return this.#item !== undefined;
  }

  get item(): NewsItem | undefined {
    return this.#item;
  }

  open(item: NewsItem): void {
    this.#item = item;
  }

  close(): void {
    this.#item = undefined;
  }
}

export const newsArticleDialogStore = new NewsArticleDialogStore();
