import { getGameTypeFamily } from '../../../bridge/game-types.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { getInstallations } from '../../core/registry.ts';
import { untilProcessorsEnd } from '../loaders/processors.ts';
import { isInstallComplete } from '../records/install-complete.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { VersionRepair } from '../records/repair-version.ts';
import type { FilesReadyCheck } from './files-ready.ts';
import { GameRunnerError } from './launch-error.ts';

const log = createLogger('Game/Launch');

const VERSION_IS_LOST =
  "The files of this instance's version are missing or damaged, and could not be restored. Check " +
  'your connection and repair the instance, or choose another version for it. Its worlds are still ' +
  'there.';

interface VersionTools {
  files: FilesReadyCheck;
  report: (status: string) => void;
}

/**
 * Returns the version that the instance plays, and throws if its files are incomplete. Version data
 * that is lost or lacks the mod loader is repaired first.
 */
export async function resolveAndVerifyVersion(
  instance: InstanceRecord,
  { files, report }: VersionTools,
): Promise<ResolvedVersion> {
  const { id } = instance;
  const repair = (): Promise<VersionRepair> => {
    report('Repairing version data...');
    return getInstanceManager().repairVersionManifest(id);
  };
  await getInstanceManager().renewPlayedVersion(id);
  let version = (await tryToResolve(id)) ?? (await resolveAfterRepair(id, repair));
  if (hasLostLoader(instance, version)) version = (await findLoader(id, repair)) ?? version;

  // The instance is read again: the repair may have completed its installation.
  const isComplete = isInstallComplete(
    getInstanceManager().getInstance(id) ?? instance,
    version.id,
  );
  if (!isComplete || isBeingInstalled(id)) {
    throw new GameRunnerError(
      'DOWNLOAD_INCOMPLETE',
      'This instance did not finish installing. Repair it to download the missing files.',
    );
  }
  await untilProcessorsEnd(version);
  const result = await files.check(version);
  if (!result.ready) {
    if (result.recoverable) throw new GameRunnerError('DOWNLOAD_INCOMPLETE', result.error);
    throw new GameRunnerError('DOWNLOAD_UNRECOVERABLE', VERSION_IS_LOST, result.error);
  }
  // Descriptions come from outside and may lack what their type promises.
  if (!version.mainClass?.trim() || !version.arguments) {
    throw new GameRunnerError(
      'VERSION_NOT_RESOLVED',
      VERSION_IS_LOST,
      `The description of ${version.id} is incomplete.`,
    );
  }
  return version;
}

/**
 * While a modpack's update is downloaded, the instance still counts as complete. The game must not
 * start then, since the update would replace the mods of the running game. Jobs that only change an
 * instance's content don't count: the game can start meanwhile.
 */
function isBeingInstalled(id: string): boolean {
  const jobs = getInstallations().getAllJobs();
  return jobs.some(({ instanceId, kind }) => instanceId === id && kind === 'install');
}

/** Returns undefined if the version can't be resolved. The reason is only logged. */
export async function tryToResolve(id: string): Promise<ResolvedVersion | undefined> {
  try {
    return (await getInstanceManager().resolvePlayedVersion(id)) ?? undefined;
  } catch (error) {
    log.warn(`The version of ${id} could not be resolved:`, errorMessage(error));
    return undefined;
  }
}

async function resolveAfterRepair(
  id: string,
  repair: () => Promise<VersionRepair>,
): Promise<ResolvedVersion> {
  const result = await repair();
  if (!result.repaired) {
    throw new GameRunnerError('VERSION_NOT_RESOLVED', VERSION_IS_LOST, result.reason);
  }
  const version = await tryToResolve(id);
  if (version) return version;
  throw new GameRunnerError('VERSION_NOT_RESOLVED', VERSION_IS_LOST);
}

/** A modded instance whose loader is missing would start without its mods. */
function hasLostLoader({ gameType }: InstanceRecord, version: ResolvedVersion): boolean {
  const family = getGameTypeFamily(gameType);
  return (family === 'fabric-meta' || family === 'installer') && version.gameType === 'vanilla';
}

async function findLoader(
  id: string,
  repair: () => Promise<VersionRepair>,
): Promise<ResolvedVersion | undefined> {
  const { repaired } = await repair();
  const version = repaired ? await tryToResolve(id) : undefined;
  if (!version || version.gameType === 'vanilla') {
    log.warn(`The loader of ${id} was not found again; launching what there is`);
  }
  return version;
}
