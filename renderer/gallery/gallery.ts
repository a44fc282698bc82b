// Imported first, so that the stores find this fake back end when they are created.
import '../base/testing/fake-api.ts';
import { mount } from 'svelte';
import { programInfo } from '../base/program-info.svelte.ts';
import { themeStore, type ColorMode } from '../base/theme/theme-store.svelte.ts';
import { localeStore, type Locale } from '../messages/locale.svelte.ts';
import { loadAllTranslations } from '../messages/translations.ts';
import '../base/theme/theme.css';
import Gallery from './Gallery.svelte';

/**
 * Components on a page of their own, in a plain browser and without a back end:
 * `npx vite`, then /gallery.html?show=buttons&theme=light&color=nether&locale=pl&performance=true
 */
const query = new URLSearchParams(location.search);
const theme = query.get('theme');
if (theme) themeStore.setTheme(theme as ColorMode);
const color = query.get('color');
if (color) themeStore.setColorTheme(color as typeof themeStore.colorTheme);
themeStore.setPerformanceMode(query.get('performance') === 'true');
await loadAllTranslations();
localeStore.setLocale((query.get('locale') ?? 'en') as Locale);

void programInfo.load();

mount(Gallery, {
  target: document.getElementById('app')!,
  props: { shown: query.get('show') ?? '' },
});
