/*
 * Keeps the user's accent in local storage and turns it into what the interface draws with.
 * Loading checks and normalizes the stored parts, so the colour functions, which expect valid
 * colours, can work on the result. From one accent come both a colour set for code and a map of
 * CSS properties for styles, and both treat a flat accent as a gradient between two equal colours.
 */
import { readJson } from '../preferences/local-storage.ts';
import { colorSetOf, type ColorSet } from './color-themes.ts';
import {
  adjustAccentContrast,
  hexToHslTriplet,
  hexToRgba,
  hexToRgbTriplet,
  isLightColor,
  isValidHexColor,
  lightenColor,
  mixColors,
  normalizeHexColor,
} from './colors.ts';

const STORAGE_KEY = 'customAccent';

/** The user's own accent. A flat accent shows only `from`, but `to` stays stored. */
export interface CustomAccent {
  from: string;
  to: string;
  style: 'gradient' | 'flat';
}

export const DEFAULT_CUSTOM_ACCENT: CustomAccent = {
  from: '#8b5cf6',
  to: '#3b82f6',
  style: 'gradient',
};

/** `theme.css` sets these for every preset; a custom accent sets them on the root element. */
export const ACCENT_CSS_PROPERTIES = [
  '--primary-gradient-from',
  '--primary-gradient-to',
  '--primary-gradient-hover-from',
  '--primary-gradient-hover-to',
  '--accent-primary',
  '--accent-secondary',
  '--accent-hsl',
  '--accent-rgb',
  '--accent-fg',
  '--particle-primary',
  '--particle-secondary',
] as const;

/**
 * Ties the map to the list above: a name added there without a value in `customAccentProperties`
 * fails to compile.
 */
type AccentProperties = Record<(typeof ACCENT_CSS_PROPERTIES)[number], string>;

/** Uses the default for each part of the stored accent that is missing or damaged. */
export function loadCustomAccent(): CustomAccent {
  // The values are typed as unknown because storage can hold anything, and the record itself may
  // be null.
  const record = readJson(STORAGE_KEY) as Partial<Record<keyof CustomAccent, unknown>> | null;
  // "#FFF" becomes "#ffffff", while "8b5cf6" lacks the "#" and gives the fallback.
  const colorOf = (value: unknown, fallback: string) =>
    typeof value === 'string' && isValidHexColor(value) ? normalizeHexColor(value) : fallback;
  return {
    from: colorOf(record?.from, DEFAULT_CUSTOM_ACCENT.from),
    to: colorOf(record?.to, DEFAULT_CUSTOM_ACCENT.to),
    style: record?.style === 'flat' ? 'flat' : 'gradient',
  };
}

export function saveCustomAccent({ from, to, style }: CustomAccent): void {
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ from, to, style }));
}

export function customAccentColorSet(accent: CustomAccent): ColorSet {
  return colorSetOf(accent.from, secondColor(accent));
}

export function customAccentProperties(
  accent: CustomAccent,
  isLightMode: boolean,
): AccentProperties {
  const first = accent.from;
  const second = secondColor(accent);
  // The gradient keeps the chosen colours, but accents must stand out on the mode's surfaces.
  // "#8b5cf6" has a brightness of about 0.48, between the bounds 0.35 and 0.62, so it stays as it
  // is in both modes.
  const readable = adjustAccentContrast(first, isLightMode);
  // `--accent-fg` is judged by the middle of the gradient: the default accent mixes to a
  // brightness of about 0.48, not above 0.62, and gets white.
  return {
    '--primary-gradient-from': first,
    '--primary-gradient-to': second,
    '--primary-gradient-hover-from': lightenColor(first, 0.12),
    '--primary-gradient-hover-to': lightenColor(second, 0.12),
    '--accent-primary': readable,
    '--accent-secondary': adjustAccentContrast(second, isLightMode),
    '--accent-hsl': hexToHslTriplet(readable),
    '--accent-rgb': hexToRgbTriplet(readable),
    '--accent-fg': isLightColor(mixColors(first, second, 0.5)) ? '#1e293b' : 'white',
    '--particle-primary': 'rgba(255, 255, 255, 0.6)',
    '--particle-secondary': hexToRgba(first, 0.4),
  };
}

function secondColor(accent: CustomAccent): string {
  return accent.style === 'flat' ? accent.from : accent.to;
}
