import { systemClock, type Clock } from '../base/clock.ts';
import { getPlatform } from '../platform/current.ts';
import { argumentsForRelaunch, HIDDEN_ARGUMENT, UNWATCHED_ARGUMENT } from './command-line.ts';
import { isWorkGoingOn, wouldRestartBreakOff } from './idle-checks.ts';
import { isQuitting } from './quitting.ts';
import { isAnyWindowFocused, isAnyWindowVisible } from './windows/any-window.ts';

const LOOK_AGAIN_MS = 1000;

let restarting = false;

/** Whether the program is restarting: running games then go on, and the next start takes them over. */
export function isRestarting(): boolean {
  return restarting;
}

/**
 * Quits the program in the usual way and starts it again, but running games go on. Does nothing
 * when the program is quitting already.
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

/** Restarts as soon as no work would be broken off. Running games don't delay it. */
export function restartWhenDone(): void {
  whenDone(restart);
}

/** Calls `run` as soon as a restart would break no work off. Returns whether `run` has to wait. */
export function whenDone(run: () => void): boolean {
  return runUnless(wouldRestartBreakOff, run, systemClock);
}

/** Calls `run` as soon as no game is played and no other work goes on. */
export function whenIdle(run: () => void, clock: Clock = systemClock): void {
  runUnless(isWorkGoingOn, run, clock);
}

/**
 * Calls `run` as soon as `isBusy` returns false. If `run` has to wait and the program quits
 * meanwhile, `run` is never called.
 */
function runUnless(isBusy: () => boolean, run: () => void, clock: Clock): boolean {
  const hasToWait = isBusy();
  if (hasToWait) clock.after(LOOK_AGAIN_MS, () => isQuitting() || runUnless(isBusy, run, clock));
  else run();
  return hasToWait;
}

/** If no window is visible or in front, the next run is told so: it must not disturb the player. */
function relaunch(): void {
  const args = argumentsForRelaunch(process.argv.slice(2));
  if (!isAnyWindowVisible()) args.push(HIDDEN_ARGUMENT);
  if (!isAnyWindowFocused()) args.push(UNWATCHED_ARGUMENT);
  getPlatform().app.relaunch(args);
}
