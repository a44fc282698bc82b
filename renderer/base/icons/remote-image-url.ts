import { pageAddress } from '../../../bridge/scheme-address.ts';

interface Options {
  /** In pixels; the back end brings a wider picture down to it. */
  maxWidth?: number;
  /** Keeps the picture for the next starts. */
  persist?: boolean;
}

/**
 * The address at which a page finds a picture from the web: the back end fetches and keeps it, so that
 * the page asks no stranger's server. Other kinds of addresses stay as they are.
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
