/**
 * Saves tests a wait of three minutes, after which an updated program checks whether it works. With
 * this module loaded, it checks this as soon as the file named by TARNWICK_JUDGED exists.
 */
import { existsSync } from 'node:fs';

const TRIAL_MS = 3 * 60 * 1000;
const { setTimeout: waitAsAsked } = globalThis;

function wait(run: () => void, ms?: number, ...args: []): NodeJS.Timeout {
  if (ms !== TRIAL_MS) return waitAsAsked(run, ms, ...args);
  const timer = setInterval(() => {
    if (!existsSync(process.env.TARNWICK_JUDGED ?? '')) return;
    clearInterval(timer);
    run();
  }, 100);
  return timer;
}

globalThis.setTimeout = wait as typeof setTimeout;
