import { pageAddress } from '../../../bridge/scheme-address.ts';

interface Options {
  /** In pixels. The back end scales a wider picture down to this width. */
  maxWidth?: number;
  /** Stores the picture on disk, so that it is there when the launcher starts again. */
  persist?: boolean;
}

/**
 * Returns the address at which a page finds a picture from the web. The back end fetches the
 * picture, so the page contacts no other server. `address` may also be a data URL.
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
