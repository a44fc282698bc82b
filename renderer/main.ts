import '../bridge/window-api.ts';
import { mount } from 'svelte';
import { localeStore } from './messages/locale.svelte.ts';
import App from './shell/root/App.svelte';
import './shell/theme/theme.css';

localeStore.init();

mount(App, { target: document.getElementById('app')! });
