const LIGHT_BOUND = 0.62;
const LIGHT_TEXT_BOUND = 0.38;
const DARK_BOUND = 0.35;
const MAX_STEPS = 10;

export interface Rgb {
  r: number;
  g: number;
  b: number;
}

/** "#" and three or six digits. */
export function isValidHexColor(text: string): boolean {
  return /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.test(text);
}

/** Returns "#" and six lower-case digits. `text` must be a colour, but may lack the "#". */
export function normalizeHexColor(text: string): string {
  const digits = text.trim().toLowerCase().replace(/^#/, '');
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`;
}

export function hexToRgb(color: string): Rgb {
  const value = Number.parseInt(normalizeHexColor(color).slice(1), 16);
  return { r: (value >> 16) & 255, g: (value >> 8) & 255, b: value & 255 };
}

function rgbToHex(r: number, g: number, b: number): string {
  const digits = [r, g, b].map((channel) =>
    Math.round(Math.min(255, Math.max(0, channel)))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('')}`;
}

/** Returns a text such as "139 92 246", to which styles can add an opacity. */
export function hexToRgbTriplet(color: string): string {
  const { r, g, b } = hexToRgb(color);
  return `${r} ${g} ${b}`;
}

/** "257 90% 66%". */
export function hexToHslTriplet(color: string): string {
  const channels = hexToRgb(color);
  const [r, g, b] = [channels.r / 255, channels.g / 255, channels.b / 255];
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const lightness = (max + min) / 2;
  const range = max - min;
  let hue = 0;
  let saturation = 0;
  if (range > 0) {
    saturation = range / (lightness > 0.5 ? 2 - max - min : max + min);
    if (max === r) hue = ((g - b) / range + (g < b ? 6 : 0)) / 6;
    else if (max === g) hue = ((b - r) / range + 2) / 6;
    else hue = ((r - g) / range + 4) / 6;
  }
  return `${Math.round(hue * 360)} ${Math.round(saturation * 100)}% ${Math.round(lightness * 100)}%`;
}

export function hexToRgba(color: string, alpha: number): string {
  const { r, g, b } = hexToRgb(color);
  return `rgba(${r}, ${g}, ${b}, ${alpha})`;
}

/** `fraction` 0 gives the first colour, 1 the second. */
export function mixColors(from: string, to: string, fraction: number): string {
  const a = hexToRgb(from);
  const b = hexToRgb(to);
  return rgbToHex(
    a.r + (b.r - a.r) * fraction,
    a.g + (b.g - a.g) * fraction,
    a.b + (b.b - a.b) * fraction,
  );
}

export function lightenColor(color: string, fraction: number): string {
  return mixColors(color, '#ffffff', fraction);
}

/** How bright a colour seems, 0 to 1. */
function relativeLuminance(color: string): number {
  const { r, g, b } = hexToRgb(color);
  return (0.299 * r + 0.587 * g + 0.114 * b) / 255;
}

export function isLightColor(color: string): boolean {
  return relativeLuminance(color) > LIGHT_BOUND;
}

/** Moves a colour towards black or white until it stands out on the surfaces of the mode. */
export function adjustAccentContrast(color: string, isLightMode: boolean): string {
  return isLightMode ? darkened(color, LIGHT_BOUND) : lightened(color, DARK_BOUND);
}

const adjustedColors = new Map<string, string>();

/**
 * Makes a text's colour readable: darker in light mode, lighter in dark mode. The results are
 * cached, as a log view asks for every coloured piece of every visible line.
 */
export function contrastAdjustedColor(color: string, isLightMode: boolean): string {
  const key = (isLightMode ? 'l' : 'd') + color;
  let adjusted = adjustedColors.get(key);
  if (adjusted === undefined) {
    adjusted = isLightMode ? darkened(color, LIGHT_TEXT_BOUND) : lightened(color, DARK_BOUND);
    adjustedColors.set(key, adjusted);
  }
  return adjusted;
}

function darkened(color: string, bound: number): string {
  return mixedUntil(color, '#000000', (candidate) => relativeLuminance(candidate) <= bound);
}

function lightened(color: string, bound: number): string {
  return mixedUntil(color, '#ffffff', (candidate) => relativeLuminance(candidate) >= bound);
}

function mixedUntil(color: string, target: string, isDone: (candidate: string) => boolean): string {
  let mixed = normalizeHexColor(color);
  for (let step = 0; step < MAX_STEPS && !isDone(mixed); step++) {
    mixed = mixColors(mixed, target, 0.1);
  }
  return mixed;
}
