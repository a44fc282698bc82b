import '../bridge/window-api.ts';
import { mount } from 'svelte';
import GameConsoleWindow from './library/games/GameConsoleWindow.svelte';
import './shell/theme/theme.css';

mount(GameConsoleWindow, {
  target: document.getElementById('app')!,
  props: { instanceId: new URLSearchParams(location.search).get('instanceId') ?? '' },
});
