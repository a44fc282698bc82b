import { systemClock, type Clock } from '../../base/clock.ts';
import { getPlatform } from '../../platform/current.ts';
import { wouldRestartBreakOff } from '../idle-checks.ts';
import { getGames } from '../registry.ts';
import { appSettings } from '../settings.ts';
import { isAnyWindowAwake } from './any-window.ts';

/** A page that nobody sees: it only sends the player notices. */
const PAGE = 'unseen.html';

const LOOK_MS = 3000;

/** How long the page runs after a crash or the end of a job, so that it can tell the player. */
export const UNSEEN_PAGE_LINGERS_MS = 30_000;

/**
 * Desktop notices are sent by pages. While all windows are hidden, an unseen page runs for them,
 * but only while there is something to tell. This saves memory when the launcher idles in the tray
 * or a game runs.
 */
export function tellWhileHidden(hasFriends: () => boolean, clock: Clock = systemClock): void {
  let running = 0;
  let lastWorkAt = -Infinity;
  clock.every(LOOK_MS, () => {
    const games = getGames();
    const before = running;
    running = games.getRunningCount();
    if (wouldRestartBreakOff()) lastWorkAt = clock.now();
    // If a game has just started, the work was its launch: there is nothing to tell the player.
    else if (running > before) lastWorkAt = -Infinity;
    const { shell, windows } = getPlatform();
    const [window] = windows.list();
    if (!window || isAnyWindowAwake()) return;
    const canTell = shell.canNotify && appSettings.notificationsEnabled;
    const hasWork = clock.now() - lastWorkAt < UNSEEN_PAGE_LINGERS_MS;
    const hasCrash = games.getFreshCrashes().length > 0;
    const hasNews = hasWork || hasCrash || (appSettings.notifyFriendActivity && hasFriends());
    window.runUnseen(canTell && hasNews ? PAGE : undefined);
  });
}
