import '../bridge/window-api.ts';
import { mount } from 'svelte';
import { localeStore } from './messages/locale.svelte.ts';
import { loadAllTranslations } from './messages/translations.ts';
import App from './shell/root/App.svelte';
import './shell/theme/theme.css';

// Not awaited here: the bundler would tear the modules apart that this page shares with its dialogs.
void localeStore.init().then(() => {
  mount(App, { target: document.getElementById('app')! });
  // The other languages are there by the time that somebody chooses one.
  requestIdleCallback(() => void loadAllTranslations());
});
