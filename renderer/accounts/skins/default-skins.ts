import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import { bytesOfPngDataUrl } from './skin-pictures.ts';

export interface DefaultSkin {
  id: string;
  name: string;
  variant: SkinVariant;
  /** A data URL. */
  url: string;
}

const FOLDER = '../../../resources/default-skins/';

const DEFAULT_SKIN_ASSETS = import.meta.glob<string>('../../../resources/default-skins/*/*.png', {
  eager: true,
  import: 'default',
  query: '?inline',
});

/** The order matters: it decides which default skin the game gives a player who has none. */
const DEFAULT_SKIN_ORDER = ['slim', 'wide'].flatMap((arms) =>
  ['alex', 'ari', 'efe', 'kai', 'makena', 'noor', 'steve', 'sunny', 'zuri'].map(
    (name) => `${arms}/${name}`,
  ),
);

export const DEFAULT_SKINS: readonly DefaultSkin[] = (
  [
    ['Steve', 'classic'],
    ['Alex', 'slim'],
    ['Zuri', 'classic'],
    ['Sunny', 'classic'],
    ['Noor', 'slim'],
    ['Makena', 'slim'],
    ['Kai', 'classic'],
    ['Efe', 'slim'],
    ['Ari', 'classic'],
  ] as const
).flatMap(([name, variant]) => {
  const id = name.toLowerCase();
  const url = defaultSkinAsset(`${variant === 'slim' ? 'slim' : 'wide'}/${id}.png`);
  return url ? [{ id, name, variant, url }] : [];
});

/** The data URL of a picture such as "slim/alex.png". */
export function defaultSkinAsset(path: string): string | null {
  return DEFAULT_SKIN_ASSETS[FOLDER + path] ?? null;
}

/** The skin that the game gives a player who has none. */
export function defaultSkinUrlForUuid(uuid: string): string | null {
  const index = floorMod(javaUuidHashCode(uuid), DEFAULT_SKIN_ORDER.length);
  return defaultSkinAsset(`${DEFAULT_SKIN_ORDER[index]}.png`);
}

export function fetchDefaultSkinBytes(uuid: string): Uint8Array | null {
  const url = defaultSkinUrlForUuid(uuid);
  return url ? bytesOfPngDataUrl(url) : null;
}

/** As Java's `UUID.hashCode`; 0 for a text that is no UUID. */
function javaUuidHashCode(uuid: string): number {
  const digits = uuid.replaceAll('-', '');
  if (!/^[0-9a-f]{32}$/i.test(digits)) return 0;
  return digits.match(/.{8}/g)!.reduce((hash, part) => hash ^ Number.parseInt(part, 16), 0);
}

/** Like `a % n`, but never negative. */
function floorMod(a: number, n: number): number {
  return ((a % n) + n) % n;
}
