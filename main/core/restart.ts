import { systemClock, type Clock } from '../base/clock.ts';
import { getPlatform } from '../platform/current.ts';
import { argumentsForRelaunch, HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT } from './command-line.ts';
import { isQuitting } from './quitting.ts';
import { isWorkGoingOn, wouldRestartBreakOff } from './registry.ts';
import { isAnyWindowFocused, isAnyWindowVisible } from './windows/any-window.ts';

const LOOK_AGAIN_MS = 1000;

let restarting = false;

/** Running games are left to the next start. */
export function isRestarting(): boolean {
  return restarting;
}

/**
 * Ends the program as a player does, but for its games, and starts it again. One that he has ended
 * meanwhile stays so.
 */
export function restart(): void {
  if (restarting || isQuitting()) return;
  restarting = true;
  relaunch();
  getPlatform().app.quit();
}

/** Ends this process at once; nothing is asked or told to end before. */
export function restartNow(): never {
  relaunch();
  return getPlatform().app.exitNow();
}

/** For the player who asks for it: a game doesn't hold it up. */
export function restartWhenDone(): void {
  whenDone(restart);
}

/** Runs as soon as a restart would break nothing off. Answers whether it has to wait for that. */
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

/** The next run gets in the player's way no more than this one. */
function relaunch(): void {
  const args = argumentsForRelaunch(process.argv.slice(2));
  if (!isAnyWindowVisible()) args.push(HIDDEN_ARGUMENT);
  if (!isAnyWindowFocused()) args.push(UNWATCHED_ARGUMENT);
  getPlatform().app.relaunch(args);
}
