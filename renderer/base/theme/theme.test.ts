/*
 * Checks the colour arithmetic by itself, and then the theme store through what it leaves behind:
 * classes and inline properties on the root element, and calls to the fake api. Each test builds
 * its own `ThemeStore`, since stored preferences are read only at construction. Values in
 * localStorage must therefore be set before that line.
 */
import { beforeEach, expect, test } from 'vitest';
import { fakeApi } from '../testing/fake-api.ts';
import {
  adjustAccentContrast,
  contrastAdjustedColor,
  hexToHslTriplet,
  mixColors,
} from './colors.ts';
import { DEFAULT_CUSTOM_ACCENT } from './custom-accent.ts';
import { ThemeStore } from './theme-store.svelte.ts';

const root = document.documentElement;
const accent = (property: string) => root.style.getPropertyValue(property);

// Inline accent properties outlive a store, as they sit on the shared root element.
beforeEach(() => {
  localStorage.clear();
  root.removeAttribute('style');
});

test.each([
  ['#8b5cf6', '258 90% 66%'],
  ['#dc2626', '0 72% 51%'],
  ['#808080', '0 0% 50%'],
])('%s in hue, saturation and lightness', (color, expected) => {
  expect(hexToHslTriplet(color)).toBe(expected);
});

// The expected colours are built from steps of 10% towards black or white. White as an accent in
// light mode takes five steps, and `contrastAdjustedColor` takes ten for the same colour.
test('colours get lighter or darker only until they can be read', () => {
  expect(adjustAccentContrast('#ABC', false)).toBe('#aabbcc');
  const mixed = (times: number, from: string, to: string) =>
    Array.from({ length: times }).reduce<string>((color) => mixColors(color, to, 0.1), from);
  expect(adjustAccentContrast('#ffffff', true)).toBe(mixed(5, '#ffffff', '#000000'));
  expect(adjustAccentContrast('#000000', false)).toBe(mixed(5, '#000000', '#ffffff'));
  expect(contrastAdjustedColor('#ffffff', true)).toBe(mixed(10, '#ffffff', '#000000'));
});

// Each damaged value falls back without touching its neighbours: "plaid" becomes the default
// theme, and of the accent only `to` and `style` are replaced, while `#ABC` is kept in its long
// form.
test('damaged preferences fall back one by one', () => {
  localStorage.setItem('colorTheme', 'plaid');
  localStorage.setItem('animatedBackground', 'yes');
  localStorage.setItem('customAccent', '{"from":"#ABC","to":"red","style":"striped"}');
  const store = new ThemeStore();
  expect(store).toMatchObject({ theme: 'dark', colorTheme: 'tarnwk', animatedBackground: false });
  expect(store.customAccent).toEqual({ ...DEFAULT_CUSTOM_ACCENT, from: '#aabbcc' });
});

test('modes set the classes of the document and the system’s own colours', async () => {
  const store = new ThemeStore();
  const classes = () => ['light', 'dark', 'oled'].filter((name) => root.classList.contains(name));
  store.setTheme('oled');
  expect(classes()).toEqual(['dark', 'oled']);
  store.setTheme('light');
  expect(classes()).toEqual(['light']);
  await fakeApi.settled();
  // The first call comes from the constructor, with the default mode. OLED is sent as dark.
  expect(fakeApi.calls('theme.setSource')).toEqual([['dark'], ['dark'], ['light']]);
});

test('a custom accent is written on the document, readable, until a preset replaces it', () => {
  const store = new ThemeStore();
  store.setColorTheme('custom');
  store.setCustomAccent({ from: '#FDE047', to: '#c25b36', style: 'flat' });
  // The flat style uses `from` at both ends of the gradient, so `to` doesn't appear.
  expect(accent('--primary-gradient-to')).toBe('#fde047');
  expect(accent('--accent-primary')).toBe('#fde047');
  expect(accent('--accent-fg')).toBe('#1e293b');

  store.setTheme('light');
  expect(accent('--primary-gradient-from')).toBe('#fde047');
  // Light mode darkens the accent used for texts and controls, but leaves the gradient as chosen.
  expect(accent('--accent-primary')).not.toBe('#fde047');

  store.setColorTheme('copper');
  expect(root.getAttribute('style')).toBeFalsy();
});

// `transparentIslands` is the stored choice, and only its effective counterpart gives way.
test('performance mode switches effects off without forgetting them', () => {
  const store = new ThemeStore();
  store.setPerformanceMode(true);
  expect(store.effectiveTransparentIslands).toBe(false);
  expect(store.transparentIslands).toBe(true);
  store.setPerformanceMode(false);
  expect(store.effectiveTransparentIslands).toBe(true);
});

test('the defaults of weak machines are applied once', async () => {
  fakeApi.answer({
    settings: { get: () => Promise.resolve(false) as never },
    app: { getGpuStatus: () => ({ softwareRendering: true }) },
  });
  const store = new ThemeStore();
  await store.applyLowEndDefaults();
  expect(store.transparentIslands).toBe(false);
  expect(fakeApi.calls('settings.set')).toEqual([[{ lowEndDefaultsApplied: true }]]);

  // The user turns the panels on again. As the setting now says that the defaults were applied,
  // the second call returns before the detection and leaves that choice alone.
  store.setTransparentIslands(true);
  fakeApi.answer({ settings: { get: () => Promise.resolve(true) as never } });
  await store.applyLowEndDefaults();
  expect(store.transparentIslands).toBe(true);
});
