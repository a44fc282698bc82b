/** The launcher's news, as the service publishes them; the back end doesn't check them. */
export interface NewsFeed {
  entries: NewsEntry[];
}

export interface NewsEntry {
  id: string;
  title: string;
  text: string;
  date: string;
  category: string;
  tag?: string | null;
  playPageImage?: { url: string };
  newsPageImage?: { url: string };
  readMoreLink: string;
}

/** The start page's settings, published by the launcher's maker. The values are still unchecked. */
export interface RemoteConfig {
  dashboardVariant?: unknown;
  dashboardBlocks?: unknown;
  newsUrl?: unknown;
  featuredServerAddress?: unknown;
}
