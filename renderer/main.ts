import '../bridge/window-api.ts';
import { mount } from 'svelte';
import { localeStore } from './messages/locale.svelte.ts';
import { loadAllTranslations } from './messages/translations.ts';
import App from './shell/root/App.svelte';
import './base/theme/theme.css';

// With an `await` here, the bundler would split the modules that this page shares with its dialogs.
void localeStore.init().then(() => {
  const target = document.getElementById('app')!;
  target.replaceChildren();
  mount(App, { target });
  // The other languages are there by the time that somebody chooses one.
  requestIdleCallback(() => void loadAllTranslations());
});
