/*
 * Mounts the game console only after the locale is restored, so its first texts are already in
 * that language, and then starts `followNewsInTurn` without waiting.
 */
import '../bridge/window-api.ts';
import { mount } from 'svelte';
import GameConsoleWindow from './library/games/GameConsoleWindow.svelte';
import { localeStore } from './messages/locale.svelte.ts';
import { followNewsInTurn } from './shell/root/news-turn.ts';
import './base/theme/theme.css';

void localeStore.restore().then(() => {
  mount(GameConsoleWindow, {
    target: document.getElementById('app')!,
    props: { instanceId: new URLSearchParams(location.search).get('instanceId') ?? '' },
  });
  void followNewsInTurn();
});
