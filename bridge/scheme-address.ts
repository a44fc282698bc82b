/** The origin of all pages. The program itself answers requests to it, without a server. */
export const PAGE_ORIGIN = 'https://tarnwick.localhost';

const PREFIX = '/@scheme/';

/** Quenfall is another name of this launcher. Stored addresses and settings contain it, so it stays. */
const CUSTOM_SCHEMES = ['quenfall-icon', 'quenfall-screenshot'] as const;

/**
 * Turns an address of the program's own schemes into one below `PAGE_ORIGIN`, which a browser can
 * load: "quenfall-icon://icons/a.png" becomes ".../@scheme/quenfall-icon/icons/a.png". Any other
 * address is returned as it is.
 */
export function pageAddress(address: string): string {
  const scheme = CUSTOM_SCHEMES.find((each) => address.startsWith(`${each}://`));
  if (!scheme) return address;
  return `${PAGE_ORIGIN}${PREFIX}${scheme}/${address.slice(scheme.length + 3)}`;
}

/** Reverses `pageAddress`. Returns undefined for an address that `pageAddress` didn't make. */
export function customAddress(address: string): { scheme: string; address: string } | undefined {
  const prefix = PAGE_ORIGIN + PREFIX;
  if (!address.startsWith(prefix)) return undefined;
  const rest = address.slice(prefix.length);
  const scheme = CUSTOM_SCHEMES.find((each) => rest.startsWith(`${each}/`));
  if (!scheme) return undefined;
  return { scheme, address: `${scheme}://${rest.slice(scheme.length + 1)}` };
}
