import { getGames, getInstallations, getInstances } from './registry.ts';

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
