import { pageAddress } from '../../../bridge/scheme-address.ts';

interface Options {
  /** In pixels; the back end brings a wider picture down to it. */
  maxWidth?: number;
  /** Keeps the picture for the next starts. */
  persist?: boolean;
}

/**
 * Where a page finds a picture from the web: in the back end's cache, which also keeps the page
 * from telling its address to strangers. Any other address stands for itself.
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
  // Documents from the web may hold anything in its place.
  if (typeof address !== 'string' || !address) return undefined;
  if (!/^https:\/\//i.test(address)) return pageAddress(address);
  const width = maxWidth > 0 ? `&w=${maxWidth}` : '';
  return pageAddress(
    `quenfall-icon://remote/?url=${encodeURIComponent(address)}${width}${persist ? '&p=1' : ''}`,
  );
}
