/*
 * Does the work of content jobs: installing one file that a page asked for, or applying a list of
 * updates. Both look up the project on its platform, hand the download and the manifest to the
 * content manager, and report the end of the job through either sendComplete or failJob. Failures
 * are returned as results or counts instead of being thrown. The abort signal is passed down, so
 * that cancelling also reaches a running download.
 */
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { UnmetNeed } from '../../../bridge/records/content-changes.ts';
import type { ContentItem, ContentType, ModUpdate } from '../../../bridge/records/content.ts';
import type {
  InstallJob,
  InstallResult,
  ModpackInstallRequest,
} from '../../../bridge/records/installation.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import type { ContentManager } from '../../content/manager/content-manager.ts';
import { isFromProject } from '../../content/manager/content-selectors.ts';
import { installErrorOf } from '../../content/manager/install-file.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { failJob, throwIfCancelled, updateProgress } from './install-job.ts';
import { sendComplete } from './job-events.ts';
import { phaseProgress } from './phase-progress.ts';

const log = createLogger('Install');

const CONTENT_TYPES: readonly ContentType[] = [
  'mod',
  'resourcepack',
  'shader',
  'datapack',
  'world',
];

export interface ContentTools {
  platforms: ContentPlatforms;
  content: ContentManager;
}

/** Installs a mod or other content, with what it depends on, into an existing instance. */
export async function installContentFile(
  job: InstallJob,
  signal: AbortSignal,
  request: ModpackInstallRequest,
  { platforms, content }: ContentTools,
): Promise<InstallResult> {
  const { instanceId, projectName, projectId, versionId, source, contentType = 'mod' } = request;
  try {
    // The job may have waited behind others and been cancelled meanwhile, in which case nothing is
    // looked up. The instance is fetched only now for the same reason: it may have been deleted.
    throwIfCancelled(signal);
    const instance = getInstanceManager().getInstance(instanceId);
    if (!instance) {
      throw new Error(`Cannot install ${contentType}: no instance found with id ${instanceId}`);
    }
    updateProgress(job, phaseProgress('preparing', ''), 'content');
    if (!isContentPlatform(source)) throw new Error(`No platform offers ${projectName}`);
    const client = platforms[source];
    const [project, version] = await Promise.all([
      client.findProject(projectId),
      client.findVersion(versionId),
    ]);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    if (!version) throw new Error(`Version not found: ${versionId}`);
    // Read before the installation, since afterwards the manifest holds the new pack as well and
    // no pack would ever be the first.
    const hadDataPack = hasDataPack(content.getManifest(instanceId).content);
    // A type that isn't in the list is installed as a mod. An empty list of dependencies is passed
    // on as it is, which differs from undefined: it means that none are wanted.
    const result = await content.installContent(instanceId, version, project, {
      contentType: CONTENT_TYPES.find((type) => type === contentType) ?? 'mod',
      origin: 'user',
      preresolvedDependencies: request.dependencies,
      abortSignal: signal,
    });
    if (!result.success) {
      // Thrown so that refusals by the content manager end in the same catch as all other errors,
      // and the job fails in one place.
      throw installErrorOf(result, project);
    }
    const { item, dependenciesInstalled = [], unmetNeeds } = result;
    // The dependencies count too: a mod may bring the first data pack along.
    const isFirstDataPack = !hadDataPack && hasDataPack([item, ...dependenciesInstalled]);
    sendComplete(job, { unmetNeeds, isFirstDataPack });
    const { directory: instanceDir } = instance;
    return { success: true, instanceId, instanceDir, modpackName: projectName };
  } catch (cause) {
    const label = `Content file install (${contentType})`;
    const error = failJob(job, cause, { label, isCancelled: signal.aborted });
    return { success: false, instanceId, error, surfaced: true };
  }
}

function hasDataPack(items: readonly ContentItem[]): boolean {
  return items.some(({ contentType }) => contentType === 'datapack');
}

/** Installs updates one after the other. If one fails, the others are still installed. */
export async function applyContentUpdates(
  job: InstallJob,
  signal: AbortSignal,
  updates: readonly ModUpdate[],
  tools: ContentTools,
): Promise<{ applied: number; failed: number }> {
  const filesTotal = updates.length;
  const failures: unknown[] = [];
  const unmetNeeds: UnmetNeed[] = [];
  let applied = 0;
  for (const [i, update] of updates.entries()) {
    // Updates that weren't begun count neither as applied nor as failed, so the two numbers can
    // add up to less than the list.
    if (signal.aborted) break;
    const { name } = update.mod;
    // Counts the finished updates, not the current one: three updates show 0, 33 and 67.
    const percentage = Math.round((i / filesTotal) * 100);
    const figures = { percentage, filesCompleted: i, filesTotal };
    updateProgress(job, phaseProgress('downloading_mods', name, figures), 'content');
    try {
      unmetNeeds.push(...(await applyUpdate(job.instanceId, update, signal, tools)));
      // Also reached if applyUpdate skipped a mod that is gone, so this counts updates that didn't
      // fail.
      applied++;
    } catch (error) {
      log.warn(`Failed to update ${name}:`, errorMessage(error));
      failures.push(error);
    }
  }
  // One applied update is enough for the job to complete, and the failures then show only in the
  // log and the returned count. A cancelled job fails even if some updates went through.
  if (signal.aborted || applied === 0) {
    failJob(job, failures[0], { label: 'Content update', isCancelled: signal.aborted });
  } else {
    // Several updates may lack the same thing, which is to be named once.
    sendComplete(job, { unmetNeeds: uniqueBy(unmetNeeds, ({ name }) => name) });
  }
  return { applied, failed: failures.length };
}

/** If the old version is switched off, so is the new one, and no unmet needs are returned. */
async function applyUpdate(
  instanceId: string,
  { mod, source, latestVersion, contentType }: ModUpdate,
  abortSignal: AbortSignal,
  { platforms, content }: ContentTools,
): Promise<UnmetNeed[]> {
  const { projectId, origin, filePath } = mod;
  const project = await platforms[source].findProject(projectId);
  if (!project) throw new Error(`Project not found: ${projectId}`);
  // The file path tells which copy is meant if a project is there more than once.
  const options = { contentType, origin, filePath, abortSignal, staysDisabled: true };
  // Looked up after the request above, so that the check comes right before the installation. If
  // the instance or the mod is gone, there is nothing to update, which isn't an error.
  const instance = getInstanceManager().getInstance(instanceId);
  if (!instance) return [];
  // Copies that are kept aside don't count. Otherwise one of them would bring a deleted mod back.
  const isInstalled = (item: ContentItem): boolean =>
    isFromProject(item, mod) && !isKeptAside(instance, item);
  // The player may have deleted the mod while its update waited.
  if (!content.getManifest(instanceId).content.some(isInstalled)) return [];
  const result = await content.installContent(instanceId, latestVersion, project, options);
  if (!result.success) throw installErrorOf(result, project);
  // Taken from the result and not from the old entry, as the player may have switched the mod on
  // during the update.
  return result.item.enabled ? (result.unmetNeeds ?? []) : [];
}
