import type { KeybindKey } from '../../../bridge/records/keybinds.ts';
import {
  BINDINGS,
  CATEGORY_ORDERS,
  FIRST_WITH_NAMED_KEYS,
  KEYS,
  VERSIONS,
} from './keybind-tables.ts';

/** A key with the number that versions before 1.13 have for it, if they know it. */
export type GameKey = KeybindKey & { legacyCode?: number };

/** The key bindings of one version of the game. */
export interface KeybindProfile {
  /** In the game's order. */
  categories: string[];
  bindings: { id: string; category: string; defaultKey: string }[];
  /** Bindings that the player isn't shown. */
  hidden: ReadonlySet<string>;
  /** "options.txt" holds the keys' names, not their numbers. */
  namedKeys: boolean;
}

export interface KeybindMatch {
  profile: KeybindProfile;
  /** The game version that the profile describes. It may be older than the instance's version. */
  basedOn: string;
}

/** When each version came out, by its id, as ISO 8601. */
export type ReleaseTimes = ReadonlyMap<string, string>;

const DEBUG_CATEGORY = categoryName('debug');

export const GAME_KEYS: ReadonlyMap<string, GameKey> = new Map(
  KEYS.map(([name = '', code, legacyCode]) => [
    name,
    {
      name,
      code: Number(code),
      type: name.startsWith('key.mouse.') ? 'MOUSE' : 'KEYSYM',
      ...(legacyCode !== undefined && { legacyCode: Number(legacyCode) }),
    },
  ]),
);

/**
 * Returns the bindings of a version, or of the newest known one that came out before it. Undefined
 * for a version whose release date is unknown.
 */
export async function matchKeybindProfile(
  gameVersion: string,
  loadReleaseTimes: () => Promise<ReleaseTimes>,
): Promise<KeybindMatch | undefined> {
  if (VERSIONS.includes(gameVersion)) return matchOf(gameVersion);
  const times = await loadReleaseTimes();
  const timeOf = (id: string): number => Date.parse(times.get(id) ?? '');
  const wanted = timeOf(gameVersion);
  let newest: string | undefined;
  for (const id of VERSIONS) {
    const isNewer = newest === undefined || timeOf(id) > timeOf(newest);
    if (timeOf(id) <= wanted && isNewer) newest = id;
  }
  return newest === undefined ? undefined : matchOf(newest);
}

function matchOf(version: string): KeybindMatch {
  return { profile: profileOf(version), basedOn: version };
}

function profileOf(version: string): KeybindProfile {
  const position = VERSIONS.indexOf(version);
  const isSince = (first: string | undefined): boolean => VERSIONS.indexOf(first!) <= position;
  const rows = BINDINGS.filter(
    ([, , , first, last]) => isSince(first) && VERSIONS.indexOf(last!) >= position,
  ).map(([id = '', defaultKey = '', category = '']) => ({
    id,
    category: categoryName(category),
    defaultKey,
  }));
  const [, ...categories] = CATEGORY_ORDERS.findLast(([first]) => isSince(first))!;
  const isShown = (category: string): boolean => category !== DEBUG_CATEGORY;
  return {
    categories: categories.map(categoryName).filter(isShown),
    bindings: rows.filter(({ category }) => isShown(category)),
    hidden: new Set(rows.filter(({ category }) => !isShown(category)).map(({ id }) => id)),
    namedKeys: isSince(FIRST_WITH_NAMED_KEYS),
  };
}

/** The oldest versions have a single category without a name. */
function categoryName(category: string): string {
  return category === 'unnamed' ? '' : `key.categories.${category}`;
}
