/*
 * Fetches the news feed from the default endpoint or from an https address that the caller names,
 * and completes the addresses of its pictures. An unusable address is logged and replaced by the
 * default instead of failing the request. Errors of fetching and of a missing endpoint leave
 * through `toRendererError`.
 */
import type { NewsEntry, NewsFeed } from '../../../bridge/records/news.ts';
import { createLogger } from '../../base/log.ts';
import { toRendererError } from '../../base/network/fetch-error.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { endpointTable } from '../endpoints.ts';
import { addressOf } from './address.ts';

const log = createLogger('News');

/** The launcher's news, or those at `otherAddress` if that is an https address. */
export async function fetchNews(otherAddress?: unknown): Promise<NewsFeed> {
  try {
    // `addressOf` is only called if no other address was accepted, so a missing default endpoint
    // doesn't matter when there is one.
    const address = acceptedAddress(otherAddress) ?? addressOf('DEFAULT_NEWS_API_URL');
    const feed = await fetchJson<NewsFeed>(address, { timeoutMs: 8000, maxDelayMs: 4000 });
    return resolveNewsImageUrls(feed);
  } catch (error) {
    throw toRendererError(error, 'Failed to fetch news');
  }
}

function acceptedAddress(address: unknown): string | undefined {
  if (typeof address !== 'string' || address === '') return undefined;
  // `URL.parse` returns null for an invalid address where `new URL` would throw.
  const url = URL.parse(address);
  if (url?.protocol === 'https:') return url.href;
  const fault = url ? 'non-https' : 'invalid';
  log.warn(`Ignoring ${fault} news URL override: ${address}`);
  return undefined;
}

/** Makes the pictures' addresses absolute. Relative ones lead to Mojang's content server. */
function resolveNewsImageUrls(feed: NewsFeed): NewsFeed {
  // The feed comes from outside and its type is only a promise, so the shape is checked before
  // `map` is called.
  if (!Array.isArray(feed?.entries)) return feed;
  const resolved = (image: NewsEntry['playPageImage']) => {
    if (typeof image?.url !== 'string' || image.url === '') return image;
    // '/images/b.png' is appended to the base's origin, whereas an absolute address ignores the
    // base. If parsing fails, the text stays as it was.
    const url = URL.parse(image.url, endpointTable.NEWS_IMAGE_BASE_URL);
    return { ...image, url: url?.href ?? image.url };
  };
  // A picture is only spread in if the entry has one, so no keys with `undefined` appear. The feed
  // that was fetched isn't changed.
  const entries = feed.entries.map((entry) => ({
    ...entry,
    ...(entry?.playPageImage && { playPageImage: resolved(entry.playPageImage) }),
    ...(entry?.newsPageImage && { newsPageImage: resolved(entry.newsPageImage) }),
  }));
  return { ...feed, entries };
}
