import { isAnyInstanceLocked } from './instance-lock.ts';
import { getGames, getImports, getInstallations, getInstances, getSignIns } from './registry.ts';

/** Whether a game is played, or work goes on that would be interrupted if the program ended. */
export function isWorkGoingOn(): boolean {
  return getGames().isAnyLaunchingOrRunning() || getSignIns().isSigningIn || wouldRestartBreakOff();
}

/**
 * Whether a restart would break work off. Games that run don't count: the next start takes them over.
 * Nor does a sign-in: a player who asks for a restart meanwhile has given it up.
 */
export function wouldRestartBreakOff(): boolean {
  return (
    getGames().isAnyLaunching() ||
    getInstallations().getAllJobs().length > 0 ||
    isWritingInstances()
  );
}

/** Whether files of instances are being changed. The program's end would leave them incomplete. */
export function isWritingInstances(): boolean {
  return getImports().isAnyRunning() || isAnyInstanceLocked();
}

/** Fails while a game runs or starts. Called before deleting files that all instances share. */
export function assertNothingPlays(): void {
  const playing = getInstances()
    .getInstances()
    .find(({ id }) => getGames().isLaunchingOrRunning(id));
  if (playing) throw new Error(`Instance is running: ${playing.id}`);
}

export function assertNothingInstalls(): void {
  const [job] = getInstallations().getAllJobs();
  if (job) throw new Error(`Instance is installing: ${job.instanceId}`);
}
