import '../bridge/window-api.ts';
import { mount } from 'svelte';
import { localeStore } from './messages/locale.svelte.ts';
import { loadAllTranslations } from './messages/translations.ts';
import App from './shell/root/App.svelte';
import './base/theme/theme.css';

// An `await` here would make the bundler put the modules that dialogs also use into extra files.
void localeStore.init().then(() => {
  const target = document.getElementById('app')!;
  target.replaceChildren();
  mount(App, { target });
  // The other languages are there by the time that somebody chooses one.
  requestIdleCallback(() => void loadAllTranslations());
});
