import { systemClock, type Clock } from '../base/clock.ts';
import { getPlatform } from '../platform/current.ts';
import { argumentsForRelaunch } from './command-line.ts';
import { isWorkGoingOn } from './registry.ts';

const LOOK_AGAIN_MS = 1000;

/** Ends the program as a player does, and starts it again. */
export function restart(): void {
  relaunch();
  getPlatform().app.quit();
}

/** Ends this process at once; nothing is asked or told to end before. */
export function restartNow(): never {
  relaunch();
  return getPlatform().app.exitNow();
}

/** Runs as soon as the player would lose neither a game nor an installation by a restart. */
export function whenIdle(run: () => void, clock: Clock = systemClock): void {
  if (isWorkGoingOn()) clock.after(LOOK_AGAIN_MS, () => whenIdle(run, clock));
  else run();
}

function relaunch(): void {
  getPlatform().app.relaunch(argumentsForRelaunch(process.argv.slice(2)));
}
