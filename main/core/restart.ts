import { systemClock, type Clock } from '../base/clock.ts';
import { getPlatform } from '../platform/current.ts';
import { argumentsForRelaunch } from './command-line.ts';
import { isWorkGoingOn } from './registry.ts';

const LOOK_AGAIN_MS = 1000;

/** Ends this process at once; nothing is asked or told to end before. */
export function restartNow(): never {
  const { app } = getPlatform();
  relaunch();
  return app.exitNow();
}

let isRestartPlanned = false;

/** The player neither loses a game nor an installation by it. */
export function restartWhenIdle(delayMs: number, clock: Clock = systemClock): void {
  if (isRestartPlanned) return;
  isRestartPlanned = true;
  const attempt = (): void => {
    if (isWorkGoingOn()) {
      clock.after(LOOK_AGAIN_MS, attempt);
      return;
    }
    relaunch();
    getPlatform().app.quit();
  };
  clock.after(delayMs, attempt);
}

function relaunch(): void {
  getPlatform().app.relaunch(argumentsForRelaunch(process.argv.slice(2)));
}
