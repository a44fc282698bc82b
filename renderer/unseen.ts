import '../bridge/window-api.ts';
import { localeStore } from './messages/locale.svelte.ts';
import { followNews } from './shell/root/follow-news.ts';

/** Runs while all windows are hidden: nobody sees it, but its notices reach the player. */
void localeStore.restore().then(followNews);
