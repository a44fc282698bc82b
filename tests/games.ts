import type { GameActivity } from '../main/core/registry.ts';

/** The game runner as others see it, with the games that a test says run. */
export function gamesThatRun(running: () => string[]): GameActivity {
  return {
    isRunning: (id) => running().includes(id),
    isLaunchingOrRunning: (id) => running().includes(id),
    getRunningInstances: running,
    clearSessionLog: () => {},
    invalidateVerificationCache: () => {},
  };
}
