/*
 * Joins the bridge's game types with icons into the options that pickers and badges show, once, as
 * the module loads. Icons and colours are then looked up by id. Both lookups take any string, so
 * an unknown id gets a fallback, not an error.
 */
import type { LucideIcon } from '@lucide/svelte';
import Anvil from '@lucide/svelte/icons/anvil';
import Bird from '@lucide/svelte/icons/bird';
import Box from '@lucide/svelte/icons/box';
import Feather from '@lucide/svelte/icons/feather';
import Grid2x2Plus from '@lucide/svelte/icons/grid-2x2-plus';
import Scroll from '@lucide/svelte/icons/scroll';
import Squirrel from '@lucide/svelte/icons/squirrel';
import Wrench from '@lucide/svelte/icons/wrench';
import Zap from '@lucide/svelte/icons/zap';
import { GAME_TYPES, getGameType, type GameType } from '../../../bridge/game-types.ts';

/**
 * The keys are all game types but `custom`, so a type that is added to `GameType` doesn't compile
 * until it has an icon here.
 */
const ICONS: Readonly<Record<Exclude<GameType, 'custom'>, LucideIcon>> = {
  vanilla: Box,
  fabric: Scroll,
  'legacy-fabric': Scroll,
  babric: Scroll,
  ornithe: Bird,
  forge: Anvil,
  neoforge: Squirrel,
  quilt: Grid2x2Plus,
  optifine: Zap,
  liteloader: Feather,
};

/** What pickers and badges show of a game type. */
export interface GameTypeOption {
  id: GameType;
  name: string;
  description: string;
  /** Style classes of the icon. */
  color: string;
  icon: LucideIcon;
}

export const GAME_TYPE_OPTIONS: readonly GameTypeOption[] = GAME_TYPES.flatMap(
  ({ id, name, description, iconColor }) =>
    id === 'custom' ? [] : [{ id, name, description, color: iconColor, icon: ICONS[id] }],
);

/**
 * `custom` has no option, so it gets the wrench, just as unknown ids do.
 */
export function getGameTypeIcon(gameType: string): LucideIcon {
  return GAME_TYPE_OPTIONS.find(({ id }) => id === gameType)?.icon ?? Wrench;
}

/** Returns the style classes of a type's icon. They darken its bright colour in the light theme. */
export function getGameTypeColor(gameType: string): string {
  const color = getGameType(gameType)?.badgeColor ?? 'text-zinc-400';
  return `light:brightness-70 light:saturate-150 ${color}`;
}
