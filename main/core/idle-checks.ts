import { getGames, getInstallations, getInstances } from './registry.ts';

/** Fails while a game runs or starts: it uses what all instances share. */
export function assertNothingPlays(): void {
  const playing = getInstances()
    .getInstances()
    .find(({ id }) => getGames().isLaunchingOrRunning(id));
  if (playing) throw new Error(`Instance is running: ${playing.id}`);
}

/** Fails while something is being installed. */
export function assertNothingInstalls(): void {
  const [job] = getInstallations().getAllJobs();
  if (job) throw new Error(`Instance is installing: ${job.instanceId}`);
}
