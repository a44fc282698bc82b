import type { ColorThemeId } from '../../base/theme/color-themes.ts';
import type { ColorMode } from '../../base/theme/theme-store.svelte.ts';
import { findMessage } from '../../messages/messages.ts';

interface ModeChoice {
  id: ColorMode;
  /** The English name. It is never shown: the page shows the message "settings_theme_<id>". */
  name: string;
}

interface ColorThemeChoice {
  id: ColorThemeId;
  /** Shown if the message for the theme, such as "settings_color_nether", is missing. */
  name: string;
  /** The ends of the swatch's gradient. */
  preview: { from: string; to: string };
}

export const APPEARANCE_MODES: readonly ModeChoice[] = [
  { id: 'system', name: 'System' },
  { id: 'light', name: 'Light' },
  { id: 'dark', name: 'Dark' },
  { id: 'oled', name: 'OLED' },
];

export const COLOR_THEME_CHOICES: readonly ColorThemeChoice[] = [
  { id: 'tarnwk', name: 'Classic', preview: { from: '#667eea', to: '#764ba2' } },
  { id: 'nether', name: 'The Nether', preview: { from: '#dc2626', to: '#ea580c' } },
  { id: 'badlands', name: 'Badlands', preview: { from: '#a13d2d', to: '#4e342e' } },
  { id: 'desert', name: 'Desert Temple', preview: { from: '#fde047', to: '#c25b36' } },
  { id: 'lush_caves', name: 'Lush Caves', preview: { from: '#4ade80', to: '#a3e635' } },
  { id: 'forest', name: 'Forest', preview: { from: '#16a34a', to: '#365314' } },
  { id: 'copper', name: 'Copper Age', preview: { from: '#4fb99f', to: '#b75a39' } },
  { id: 'cosmic', name: 'Cosmic', preview: { from: '#64C8FF', to: '#1E5AFF' } },
  { id: 'dripstone', name: 'Dripstone Caves', preview: { from: '#d2b48c', to: '#708090' } },
  { id: 'amethyst', name: 'Amethyst Geode', preview: { from: '#c084fc', to: '#a5b4fc' } },
  { id: 'modern', name: 'Modern', preview: { from: '#7c3aed', to: '#db2777' } },
];

/** Returns the name of a colour theme, or an empty text for an unknown id. */
export function colorThemeName(id: string): string {
  const choice = COLOR_THEME_CHOICES.find((theme) => theme.id === id);
  const key = `settings_color_${id === 'tarnwk' ? 'classic' : id}`;
  return findMessage(key) ?? choice?.name ?? '';
}
