/*
 * Builds a game runner for tests that asks the `running` callback anew for each answer about
 * games, so a change in the test's list shows at once.
 */
import type { GameRunner } from '../main/instances/launch/game-runner.ts';

/** Returns a stand-in game runner. `running` returns the ids of the instances being played. */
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
    isInstalled: async () => ({ installed: true }),
    clearSessionLog: () => {},
    invalidateVerificationCache: () => {},
    putOffNewVersion: () => {},
  };
  // The cast hides that the object is partial: a member that isn't set above is undefined when
  // called.
  return runner as GameRunner;
}
