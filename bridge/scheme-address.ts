/** Where all pages of the program come from. No server stands behind it. */
export const PAGE_ORIGIN = 'https://tarnwick.localhost';

const PREFIX = '/@scheme/';

/** Quenfall is another name of this launcher. Stored addresses and settings contain it, so it stays. */
const CUSTOM_SCHEMES = ['quenfall-icon', 'quenfall-screenshot'] as const;

/**
 * A browser can't load addresses of the program's own schemes. Pages use one below `PAGE_ORIGIN` in
 * place of each: "quenfall-icon://icons/a.png" becomes ".../@scheme/quenfall-icon/icons/a.png".
 * Any other address is returned as it is.
 */
export function pageAddress(address: string): string {
  const scheme = CUSTOM_SCHEMES.find((each) => address.startsWith(`${each}://`));
  if (!scheme) return address;
  return `${PAGE_ORIGIN}${PREFIX}${scheme}/${address.slice(scheme.length + 3)}`;
}

/**
 * Reverses `pageAddress`; undefined for any other address. Only text is cut: an address
 * parser would take a host of digits for an IP address.
 */
export function customAddress(address: string): { scheme: string; address: string } | undefined {
  const prefix = PAGE_ORIGIN + PREFIX;
  if (!address.startsWith(prefix)) return undefined;
  const rest = address.slice(prefix.length);
  const scheme = CUSTOM_SCHEMES.find((each) => rest.startsWith(`${each}/`));
  if (!scheme) return undefined;
  return { scheme, address: `${scheme}://${rest.slice(scheme.length + 1)}` };
}
