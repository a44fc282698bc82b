/*
 * Keeps the window's appearance choices and carries each of them to where it's needed: reactive
 * state for components, classes and inline properties on the root element for the stylesheets, and
 * localStorage for the next load. Setters change the state first, because the steps after it read
 * the derived values. What components use is derived from the stored choices, so performance mode
 * can overrule an effect without overwriting its flag. A change between light and dark has to go
 * through `#applyMode`, which also computes a custom accent anew.
 */
import { api } from '../api.ts';
import { readFlag, writeFlag } from '../preferences/local-storage.ts';
import {
  STORAGE_KEYS,
  loadStoredColorTheme,
  loadStoredTheme,
} from '../preferences/storage-keys.ts';
import {
  DEFAULT_COLOR_THEME,
  getColorThemeSet,
  isColorThemeId,
  type ColorSet,
  type ColorThemeId,
} from './color-themes.ts';
import { normalizeHexColor } from './colors.ts';
import {
  ACCENT_CSS_PROPERTIES,
  customAccentColorSet,
  customAccentProperties,
  loadCustomAccent,
  saveCustomAccent,
  type CustomAccent,
} from './custom-accent.ts';
import { detectLowEndDevice } from './low-end.ts';
import { shortenScriptAnimations } from './script-animations.ts';
import { buildThemeClasses, type ThemeClasses } from './theme-classes.ts';

export type ColorMode = 'light' | 'dark' | 'oled' | 'system';

const ANIMATED_BACKGROUND_KEY = 'animatedBackground';
const TRANSPARENT_ISLANDS_KEY = 'transparentIslands';
const PERFORMANCE_MODE_KEY = 'performanceMode';
const PERFORMANCE_MODE_SUGGESTED_KEY = 'performanceModeSuggested';

const root = document.documentElement;

/** The appearance of this window. Other windows take a change over when they are next loaded. */
export class ThemeStore {
  #theme = $state(loadStoredTheme() as ColorMode);
  #colorTheme = $state<ColorThemeId | 'custom'>(readColorTheme());
  /**
   * Raw state notices only a new object, so replace the accent as a whole and never change its
   * fields in place.
   */
  #customAccent = $state.raw(loadCustomAccent());
  #animatedBackground = $state(readFlag(ANIMATED_BACKGROUND_KEY, true));
  #transparentIslands = $state(readFlag(TRANSPARENT_ISLANDS_KEY, true));
  #performanceMode = $state(readFlag(PERFORMANCE_MODE_KEY, false));
  /**
   * Stays true where `matchMedia` is missing, so "system" then means dark.
   */
  #prefersDark = $state(true);

  /** The current theme's colours, for components that need them in code. */
  readonly colorSet: ColorSet = $derived(
    this.#colorTheme === 'custom'
      ? customAccentColorSet(this.#customAccent)
      : getColorThemeSet(this.#colorTheme),
  );

  /** The mode with "system" replaced by what the system prefers. */
  readonly effectiveTheme: Exclude<ColorMode, 'system'> = $derived.by(() => {
    // OLED comes only from an explicit choice: "system" resolves to light or dark.
    if (this.#theme !== 'system') return this.#theme;
    return this.#prefersDark ? 'dark' : 'light';
  });

  /**
   * The stored wish and the mode stay separate, so the effect is back as soon as performance mode
   * ends.
   */
  readonly effectiveAnimatedBackground = $derived(
    this.#animatedBackground && !this.#performanceMode,
  );
  readonly effectiveTransparentIslands = $derived(
    this.#transparentIslands && !this.#performanceMode,
  );

  readonly themeClasses: ThemeClasses = $derived(
    buildThemeClasses({ translucent: this.effectiveTransparentIslands }),
  );

  /**
   * The system's preference is read before `#applyMode`, which needs it to resolve "system".
   */
  constructor() {
    const darkPreference = window.matchMedia?.('(prefers-color-scheme: dark)');
    if (darkPreference) {
      this.#prefersDark = darkPreference.matches;
      darkPreference.addEventListener('change', ({ matches }) => {
        this.#prefersDark = matches;
        // Runs for an explicit mode as well, where `effectiveTheme` hasn't changed and the same
        // classes are set again.
        this.#applyMode();
      });
    }
    root.dataset.theme = this.#colorTheme;
    root.classList.toggle('performance', this.#performanceMode);
    shortenScriptAnimations();
    this.#applyMode();
    this.#syncNativeThemeSource();
  }

  get theme(): ColorMode {
    return this.#theme;
  }

  get colorTheme(): ColorThemeId | 'custom' {
    return this.#colorTheme;
  }

  get customAccent(): CustomAccent {
    return this.#customAccent;
  }

  get animatedBackground(): boolean {
    return this.#animatedBackground;
  }

  get transparentIslands(): boolean {
    return this.#transparentIslands;
  }

  get performanceMode(): boolean {
    return this.#performanceMode;
  }

  get isLightMode(): boolean {
    return this.effectiveTheme === 'light';
  }

  get isOledMode(): boolean {
    return this.effectiveTheme === 'oled';
  }

  setTheme(theme: ColorMode): void {
    this.#theme = theme;
    localStorage.setItem(STORAGE_KEYS.THEME, theme);
    this.#applyMode();
    this.#syncNativeThemeSource();
  }

  /**
   * The state is set first, as `reapplyCustomAccent` does nothing while another theme is current.
   * A preset has to remove the inline properties, which would otherwise outrank the colours that
   * the stylesheet gives for `data-theme`.
   */
  setColorTheme(id: ColorThemeId | 'custom'): void {
    this.#colorTheme = id;
    localStorage.setItem(STORAGE_KEYS.COLOR_THEME, id);
    root.dataset.theme = id;
    if (id === 'custom') this.reapplyCustomAccent();
    else for (const property of ACCENT_CSS_PROPERTIES) root.style.removeProperty(property);
  }

  /** The caller makes sure that both colours are valid. */
  setCustomAccent({ from, to, style }: CustomAccent): void {
    // Normalised before it's saved, so `#FDE047` is kept as `#fde047`. With a preset active the
    // accent is only stored, and it shows once "custom" is chosen.
    this.#customAccent = { from: normalizeHexColor(from), to: normalizeHexColor(to), style };
    saveCustomAccent(this.#customAccent);
    this.reapplyCustomAccent();
  }

  /** Also runs when the mode changes: an accent has to be darker on light surfaces. */
  reapplyCustomAccent(): void {
    if (this.#colorTheme !== 'custom') return;
    const properties = customAccentProperties(this.#customAccent, this.isLightMode);
    // `setColorTheme` clears the same list, so a property that isn't in it would neither be set
    // nor removed.
    for (const property of ACCENT_CSS_PROPERTIES) {
      root.style.setProperty(property, properties[property]);
    }
  }

  setAnimatedBackground(on: boolean): void {
    this.#animatedBackground = on;
    writeFlag(ANIMATED_BACKGROUND_KEY, on);
  }

  setTransparentIslands(on: boolean): void {
    this.#transparentIslands = on;
    writeFlag(TRANSPARENT_ISLANDS_KEY, on);
  }

  /**
   * The class also reaches animations started by scripts: `isMotionReduced` reads it at each call,
   * so the switch works without a reload.
   */
  setPerformanceMode(on: boolean): void {
    this.#performanceMode = on;
    writeFlag(PERFORMANCE_MODE_KEY, on);
    root.classList.toggle('performance', on);
  }

  /** Turns translucent panels off on a weak machine, once in the life of an installation. */
  async applyLowEndDefaults(): Promise<void> {
    if (await api.settings.get('lowEndDefaultsApplied')) return;
    // Saved first: the test runs only once, even if the launcher is closed during it.
    await api.settings.set({ lowEndDefaultsApplied: true });
    // Only ever turns the panels off. On a stronger machine the stored choice stays as it is.
    if (await detectLowEndDevice()) this.setTransparentIslands(false);
  }

  /**
   * The two cheap checks come before the detection. Asking doesn't count as suggesting: the caller
   * records that with `markPerformanceModeSuggested`.
   */
  async shouldSuggestPerformanceMode(): Promise<boolean> {
    if (this.#performanceMode || readFlag(PERFORMANCE_MODE_SUGGESTED_KEY, false)) return false;
    return detectLowEndDevice();
  }

  markPerformanceModeSuggested(): void {
    writeFlag(PERFORMANCE_MODE_SUGGESTED_KEY, true);
  }

  /**
   * OLED counts as dark, so it sets both `dark` and `oled`, while light sets `light` alone.
   */
  #applyMode(): void {
    root.classList.toggle('light', this.isLightMode);
    root.classList.toggle('dark', !this.isLightMode);
    root.classList.toggle('oled', this.isOledMode);
    this.reapplyCustomAccent();
  }

  /** The system's own parts of the window have no OLED mode, so they get the dark one. */
  #syncNativeThemeSource(): void {
    // "system" is passed on unresolved, so the listener for the system's preference has no need to
    // call this again.
    const source = this.#theme === 'system' || this.#theme === 'light' ? this.#theme : 'dark';
    api.theme.setSource(source).catch((error: unknown) => {
      console.warn('The native theme source was not set:', error);
    });
  }
}

/**
 * An unknown name, such as one of a theme that doesn't exist, gives the default theme.
 */
function readColorTheme(): ColorThemeId | 'custom' {
  const stored = loadStoredColorTheme();
  return stored === 'custom' || isColorThemeId(stored) ? stored : DEFAULT_COLOR_THEME;
}

/**
 * Created as the module loads, which already writes the theme and the mode to the document.
 */
export const themeStore = new ThemeStore();
