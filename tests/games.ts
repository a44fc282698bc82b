import type { GameRunner } from '../main/instances/launch/game-runner.ts';

/** The game runner as others see it, with the games that a test says run. */
export function gamesThatRun(running: () => string[]): GameRunner {
  const runner: Partial<GameRunner> = {
    isRunning: (id) => running().includes(id),
    isLaunchingOrRunning: (id) => running().includes(id),
    isAnyLaunchingOrRunning: () => running().length > 0,
    isAnyLaunching: () => false,
    hasUnseenCrash: () => false,
    getFreshCrashes: () => [],
    getRunningInstances: running,
    getRunningCount: () => running().length,
    closeAfterLastGame: () => running().length > 0,
    isNewVersionDue: async () => true,
    clearSessionLog: () => {},
    invalidateVerificationCache: () => {},
    putOffNewVersion: () => {},
  };
  return runner as GameRunner;
}
