import { existsSync } from 'node:fs';
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ResolvedVersion, VersionJson } from '../../../bridge/records/version-json.ts';
import { unlessAborted } from '../../base/abort.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { DownloadJob } from '../../gamefiles/downloads/job.ts';
import { missingFiles } from '../../gamefiles/downloads/needed-files.ts';
import { buildKeptLoggingConfigTask } from '../../gamefiles/downloads/republished-files.ts';
import { buildLibraryTasks, buildNativeTasks } from '../../gamefiles/downloads/version-tasks.ts';
import { rootOfVersionChain } from '../../gamefiles/versions/version-folders.ts';
import { isInstallComplete } from './install-complete.ts';
import type { InstanceTools } from './instance-tools.ts';
import { resolveFor } from './instance-version.ts';

const log = createLogger('Instances/Version');

/** The player sees nothing of this work. What has arrived by then is there for the next attempt. */
const PATIENCE_MS = 15_000;

/**
 * The game's maker closes security holes in old versions by publishing their descriptions anew. If
 * there is a new one for the game on which a version builds, this stores and returns it, but only
 * once all files are there that installed instances then need. Never fails: the old one still works.
 */
export async function renewGameVersion(
  versionId: string,
  tools: InstanceTools,
): Promise<VersionJson | undefined> {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  try {
    return await unlessAborted(renew(versionId, tools, signal), signal);
  } catch (error) {
    log.warn(`The game of ${versionId} could not be renewed:`, errorMessage(error));
    return undefined;
  }
}

/** Undefined for a built-in instance that has no version installed. */
export function playedVersionId(record: InstanceRecord): string | undefined {
  return isDefaultInstance(record) ? record.installedVersion : record.versionId;
}

async function renew(
  versionId: string,
  tools: InstanceTools,
  signal: AbortSignal,
): Promise<VersionJson | undefined> {
  const { versions } = tools;
  const gameVersion = await findGame(versionId, tools);
  const newer = await versions.fetchRepublished(gameVersion, signal);
  if (!newer) return undefined;
  for (const version of await resolveForPlayers(newer.version, tools)) {
    await fetchMissing(version, signal);
  }
  signal.throwIfAborted();
  await versions.save(newer.version, newer.sha1);
  log.info(`Renewed the description of ${gameVersion}`);
  return newer.version;
}

function findGame(versionId: string, { versions }: InstanceTools): Promise<string> {
  return rootOfVersionChain(versionId, (id) => versions.readStoredVersion(id));
}

/** Returns the game once for each architecture on which installed instances play it. */
async function resolveForPlayers(
  game: VersionJson,
  tools: InstanceTools,
): Promise<Iterable<ResolvedVersion>> {
  const resolved = new Map<string, ResolvedVersion>();
  for (const record of tools.list.records.filter((each) => isInstallComplete(each))) {
    const played = playedVersionId(record);
    if (!played || (await findGame(played, tools)) !== game.id) continue;
    const version = await resolveFor(record, game, tools);
    resolved.set(version.gameArch, version);
  }
  return resolved.values();
}

/**
 * Leaves out the game's jar, its mappings and its assets, which stay the same. Files that are there
 * already aren't replaced: the old description needs them, and so may a running game.
 */
async function fetchMissing(version: ResolvedVersion, signal: AbortSignal): Promise<void> {
  const libraries = [...buildLibraryTasks(version), ...buildNativeTasks(version)];
  const loggingConfig = buildKeptLoggingConfigTask(version);
  const files = [...libraries, ...(loggingConfig ? [loggingConfig] : [])];
  const missing = new Set(await missingFiles(files));
  const replaced = libraries.find(({ path }) => missing.has(path) && existsSync(path));
  if (replaced) throw new Error(`It would replace ${replaced.path}`);
  const job = new DownloadJob();
  job.addFiles(files.filter(({ path }) => missing.has(path)));
  const { success, error } = await job.downloadAll({ abortSignal: signal });
  if (!success) throw error ?? signal.reason;
}
