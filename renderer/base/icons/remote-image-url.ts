import { pageAddress } from '../../../bridge/scheme-address.ts';

interface Options {
  /** In pixels. The back end scales a wider picture down to this width. */
  maxWidth?: number;
  /** Stores the picture on disk, so that it is there when the launcher starts again. */
  persist?: boolean;
}

/**
 * Returns the address at which a page finds a picture. `address` can be a data URL, a screenshot's
 * address or a web address. The back end fetches pictures with "https:", so that the page contacts
 * no other server. A picture with "http:" is loaded by the page itself, which asks for it over
 * "https:".
 */
export function remoteImageUrl(address: string, options?: Options): string;
export function remoteImageUrl(
  address: string | null | undefined,
  options?: Options,
): string | undefined;
export function remoteImageUrl(
  address: string | null | undefined,
  { maxWidth = 0, persist = false }: Options = {},
): string | undefined {
  // Documents from the web may hold anything in place of an address.
  if (typeof address !== 'string' || !address) return undefined;
  if (!/^https:\/\//i.test(address)) return pageAddress(address);
  const width = maxWidth > 0 ? `&w=${maxWidth}` : '';
  return pageAddress(
    `quenfall-icon://remote/?url=${encodeURIComponent(address)}${width}${persist ? '&p=1' : ''}`,
  );
}

export function isFromWeb(address: string): boolean {
  return /^https?:/i.test(address);
}
