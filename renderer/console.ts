import '../bridge/window-api.ts';
import { mount } from 'svelte';
import ConsoleApp from './shell/ConsoleApp.svelte';
import './shell/theme/theme.css';

mount(ConsoleApp, { target: document.getElementById('app')! });
