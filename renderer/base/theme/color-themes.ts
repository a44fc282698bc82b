import { hexToRgba } from './colors.ts';

/** Colours for components that need them in code, such as the starfield. Styles use `theme.css`. */
export interface ColorSet {
  primary: string;
  secondary: string;
  starfield: string;
  /** The two colours of the glow behind the main layout. */
  jet: { primary: string; secondary: string };
}

/** The presets, in the order in which they are offered. Their accents are in `theme.css`. */
export const COLOR_THEMES = {
  tarnwk: colorSetOf('#8b5cf6', '#3b82f6', '#8b5cf6'),
  modern: colorSetOf('#7c3aed', '#db2777', '#c084fc'),
  nether: colorSetOf('#dc2626', '#ea580c', '#ef4444'),
  forest: colorSetOf('#16a34a', '#365314', '#22c55e'),
  desert: colorSetOf('#fde047', '#c25b36', '#facc15'),
  amethyst: colorSetOf('#c084fc', '#a5b4fc', '#c084fc'),
  lush_caves: colorSetOf('#4ade80', '#a3e635', '#4ade80'),
  cosmic: {
    ...colorSetOf('#3b82f6', '#1d4ed8', '#64C8FF'),
    jet: { primary: 'rgba(100, 200, 255, 0.7)', secondary: 'rgba(30, 90, 255, 0.5)' },
  },
  badlands: colorSetOf('#a13d2d', '#4e342e', '#a13d2d'),
  dripstone: colorSetOf('#d2b48c', '#708090', '#d2b48c'),
  copper: colorSetOf('#4fb99f', '#b75a39', '#4fb99f'),
} satisfies Record<string, ColorSet>;

export type ColorThemeId = keyof typeof COLOR_THEMES;

export const DEFAULT_COLOR_THEME: ColorThemeId = 'tarnwk';

export function isColorThemeId(id: string): id is ColorThemeId {
  return Object.hasOwn(COLOR_THEMES, id);
}

export function getColorThemeSet(id: string): ColorSet {
  return COLOR_THEMES[isColorThemeId(id) ? id : DEFAULT_COLOR_THEME];
}

export function colorSetOf(primary: string, secondary: string, starfield = primary): ColorSet {
  return {
    primary,
    secondary,
    starfield,
    jet: { primary: hexToRgba(primary, 0.7), secondary: hexToRgba(secondary, 0.5) },
  };
}
