import { systemClock, type Clock } from '../base/clock.ts';
import { getPlatform } from '../platform/current.ts';
import { argumentsForRelaunch, HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT } from './command-line.ts';
import { isQuitting } from './quitting.ts';
import { isWorkGoingOn, wouldRestartBreakOff } from './registry.ts';
import { isAnyWindowFocused, isAnyWindowVisible } from './windows/any-window.ts';

const LOOK_AGAIN_MS = 1000;

let restarting = false;

/** Whether the program is restarting: running games then go on, and the next start takes them over. */
export function isRestarting(): boolean {
  return restarting;
}

/**
 * Ends the program as a player does, except that games go on, and starts it again. Does nothing when
 * the program is ending already.
 */
export function restart(): void {
  if (restarting || isQuitting()) return;
  restarting = true;
  relaunch();
  getPlatform().app.quit();
}

/** Starts the program again, and ends this process at once: nothing gets the time to finish. */
export function restartNow(): never {
  relaunch();
  return getPlatform().app.exitNow();
}

/** For a player who asks for a restart: it waits for work, but not for the end of a game. */
export function restartWhenDone(): void {
  whenDone(restart);
}

/** Runs as soon as a restart would break nothing off. Returns whether it has to wait for that. */
export function whenDone(run: () => void): boolean {
  return runUnless(wouldRestartBreakOff, run, systemClock);
}

/** Runs as soon as no game is played, and nothing would be broken off. */
export function whenIdle(run: () => void, clock: Clock = systemClock): void {
  runUnless(isWorkGoingOn, run, clock);
}

/** What still waits when the program ends never runs. */
function runUnless(isBusy: () => boolean, run: () => void, clock: Clock): boolean {
  const hasToWait = isBusy();
  if (hasToWait) clock.after(LOOK_AGAIN_MS, () => isQuitting() || runUnless(isBusy, run, clock));
  else run();
  return hasToWait;
}

/** Tells the next run whether a window is visible and in front, so that it doesn't disturb the player. */
function relaunch(): void {
  const args = argumentsForRelaunch(process.argv.slice(2));
  if (!isAnyWindowVisible()) args.push(HIDDEN_ARGUMENT);
  if (!isAnyWindowFocused()) args.push(UNWATCHED_ARGUMENT);
  getPlatform().app.relaunch(args);
}
