import '../bridge/window-api.ts';
import { localeStore } from './messages/locale.svelte.ts';
import { followNews } from './shell/root/follow-news.ts';

/** This page runs while all windows are hidden, so that notices still reach the player. */
void localeStore.restore().then(followNews);
