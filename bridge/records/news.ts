/** The launcher's news; the back end doesn't check them. */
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

/** A document of the maker that arranges the start page. Nobody has checked it. */
export interface RemoteConfig {
  dashboardVariant?: unknown;
  dashboardBlocks?: unknown;
  newsUrl?: unknown;
  featuredServerAddress?: unknown;
}
