/**
 * Names the blocks a dashboard can consist of and the ready-made arrangements of them. The types
 * are derived from these values, and the two guards check remote data against the same values, so
 * a new block or preset needs no second list.
 */
const DASHBOARD_BLOCK_IDS = [
  'greeting',
  'quickPlay',
  'event',
  'news',
  'modpacks',
  'featuredServer',
  'servers',
  'stats',
  'serversAndStats',
] as const;

export type DashboardBlockId = (typeof DASHBOARD_BLOCK_IDS)[number];

/** Arrangements of the dashboard that the remote configuration can choose by name. */
export const DASHBOARD_PRESETS = {
  default: ['greeting', 'quickPlay', 'event', 'modpacks', 'serversAndStats'],
  news: ['greeting', 'quickPlay', 'serversAndStats', 'news'],
  'news-modpacks': ['greeting', 'quickPlay', 'modpacks', 'serversAndStats', 'news'],
  full: ['greeting', 'quickPlay', 'featuredServer', 'modpacks', 'serversAndStats', 'news'],
} as const satisfies Record<string, readonly DashboardBlockId[]>;

export type DashboardVariant = keyof typeof DASHBOARD_PRESETS;

/**
 * The list is widened because `includes` would otherwise accept only values already known to be
 * block ids.
 */
export function isDashboardBlockId(value: unknown): value is DashboardBlockId {
  return (DASHBOARD_BLOCK_IDS as readonly unknown[]).includes(value);
}

export function isDashboardVariant(value: unknown): value is DashboardVariant {
  // Looks at own keys only: with `in`, an inherited name such as "toString" would pass as a
  // variant.
  return typeof value === 'string' && Object.hasOwn(DASHBOARD_PRESETS, value);
}
