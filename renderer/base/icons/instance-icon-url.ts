import { pageAddress } from '../../../bridge/scheme-address.ts';
import { remoteImageUrl } from './remote-image-url.ts';

const PICTURES = import.meta.glob<string>('../../../resources/instance-icons/*.png', {
  eager: true,
  import: 'default',
  query: '?url',
});

/** In pixels: enough for the largest icon on a sharp screen. */
const MAX_WIDTH = 256;

/**
 * Returns the address of an icon's picture, or "" if there is none. `icon` is a data URL, a
 * stored icon, a web address or the name of a picture that comes with the program.
 */
export function resolveInstanceIconUrl(icon: string | null | undefined): string {
  if (!icon) return '';
  if (/^https?:\/\//.test(icon)) return remoteImageUrl(icon, { maxWidth: MAX_WIDTH });
  if (/^(data:|quenfall-icon:\/\/)/.test(icon)) return pageAddress(icon);
  return PICTURES[`../../../resources/instance-icons/${icon}.png`] ?? '';
}

/** Returns whether the icon is the user's own picture, either just uploaded or saved earlier. */
export function isInlineOrCustomIcon(icon: string | null | undefined): icon is string {
  return icon != null && /^(data:|quenfall-icon:\/\/)/.test(icon);
}
