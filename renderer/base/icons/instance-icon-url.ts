import { pageAddress } from '../../../bridge/scheme-address.ts';
import { remoteImageUrl } from './remote-image-url.ts';

const PICTURES = import.meta.glob<string>('../../../resources/instance-icons/*.png', {
  eager: true,
  import: 'default',
  query: '?url',
});

/** Enough for the largest place on a sharp screen. */
const MAX_WIDTH = 256;

/**
 * Where the picture of an icon value is: a data address, a stored icon, a web address or the name
 * of a picture that comes with the program. Empty when there is none.
 */
export function resolveInstanceIconUrl(icon: string | null | undefined): string {
  if (!icon) return '';
  if (/^https?:\/\//.test(icon)) return remoteImageUrl(icon, { maxWidth: MAX_WIDTH });
  if (/^(data:|quenfall-icon:\/\/)/.test(icon)) return pageAddress(icon);
  return PICTURES[`../../../resources/instance-icons/${icon}.png`] ?? '';
}

/** A picture of the user's own, uploaded now or stored before. */
export function isInlineOrCustomIcon(icon: string | null | undefined): icon is string {
  return icon != null && /^(data:|quenfall-icon:\/\/)/.test(icon);
}
