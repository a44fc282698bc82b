import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { QuickplayTarget } from '../../../bridge/records/quickplay.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { endedOrAborted, unlessAborted } from '../../base/abort.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { appSettings } from '../../core/settings.ts';
import { factsOf } from '../../gamefiles/downloads/file-facts.ts';
import { DownloadJob } from '../../gamefiles/downloads/job.ts';
import { bringBackOwnFiles } from '../../gamefiles/downloads/republished-files.ts';
import { buildClientMappingsTask } from '../../gamefiles/downloads/version-tasks.ts';
import type { JavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { commandForSystem } from '../../gamefiles/java/java-command.ts';
import { LaunchCommandBuilder, type LaunchCommand } from './command.ts';
import { dedicatedGpuEnv } from './dedicated-gpu.ts';
import type { FilesReadyCheck } from './files-ready.ts';
import { prepareGpuWrapper } from './gpu-wrapper.ts';
import type { LaunchAccount } from './launch-account.ts';
import { prepareJava } from './launch-java.ts';
import { effectiveLaunchOptions } from './launch-options.ts';
import { prepareQuickplay } from './launch-quickplay.ts';
import { resolveAndVerifyVersion } from './launch-version.ts';
import { prepareLegacyAssets } from './legacy-assets.ts';
import { removeMaliciousMods } from './malicious-mods.ts';
import { extractNativesForLaunch } from './run-natives.ts';
import type { RuntimeChecks } from './runtime-checks.ts';
import { safeFreeTypeOption } from './safe-freetype.ts';
import { runHook } from './shell.ts';
import { getSkinAgent } from './skin-agent.ts';

const log = createLogger('Game/Launch');

/** How long a launch waits for files that the game can do without: offline, they never come. */
const EXTRAS_PATIENCE_MS = 15_000;

export interface LaunchTools {
  java: JavaRuntimeManager;
  checks: RuntimeChecks;
  files: FilesReadyCheck;
  clock: Clock;
  /** Tells the player what is being done. */
  report: (status: string) => void;
  /** Aborted when the player stops the launch, which then ends before its next step. */
  signal: AbortSignal;
}

export interface LaunchRequest {
  instance: InstanceRecord;
  account: LaunchAccount;
  quickplay: QuickplayTarget | undefined;
}

export interface PreparedLaunch {
  command: LaunchCommand;
  nativesDir: string;
  /** Whether the command's executable is a program that chooses the graphics card. */
  hasGpuWrapper: boolean;
}

/** Prepares what the game needs, and returns the command that starts the game. */
export async function prepareLaunch(
  request: LaunchRequest,
  tools: LaunchTools,
): Promise<PreparedLaunch> {
  const { instance, account, quickplay: target } = request;
  const { signal } = tools;

  const version = await unlessAborted(resolveAndVerifyVersion(instance, tools), signal);
  await backfillClientMappings(version, signal);
  if (!instance.compatibilityMode) await waitForSkinAgent(signal);
  signal.throwIfAborted();
  // A stopped launch doesn't wait for a runtime that is being installed. The next launch uses it.
  const javaPath = await unlessAborted(prepareJava(instance, version, tools), signal);
  const freeType = await unlessAborted(safeFreeTypeOption(version, tools.clock), signal);
  const gpuWrapper = await unlessAborted(
    prepareGpuWrapper(instance, version, javaPath, tools),
    signal,
  );
  const extraEnv = await unlessAborted(dedicatedGpuEnv(instance, appSettings), signal);
  const nativesDirectory = await extractNativesForLaunch(instance, version, tools.clock);
  signal.throwIfAborted();
  await bringBackOwnFiles(version, signal);
  await prepareLegacyAssets(version, instance);
  signal.throwIfAborted();
  const quickplay = await unlessAborted(
    prepareQuickplay(instance, account, target, version),
    signal,
  );

  await makeServerPacksFolder(instance);
  const command = new LaunchCommandBuilder({
    account,
    version,
    instance,
    javaPath,
    gameDirectory: instance.directory,
    nativesDirectory,
    quickplay,
    extraEnv,
  }).build();
  // It comes first, so that the player's own value wins.
  command.args.unshift(...freeType);
  if (gpuWrapper) command.executable = gpuWrapper;
  Object.assign(command, await commandForSystem(command, instance.directory));
  return { command, nativesDir: nativesDirectory, hasGpuWrapper: gpuWrapper !== undefined };
}

/** Never fails: some players put a file in the folder's place, to get no packs from servers. */
async function makeServerPacksFolder({ directory }: InstanceRecord): Promise<void> {
  try {
    await mkdir(path.join(directory, 'server-resource-packs'), { recursive: true });
  } catch (error) {
    log.info('The game starts without a folder for the packs of servers:', errorMessage(error));
  }
}

/**
 * Runs the player's command, if there is one, and then scans the mods, since the command may have
 * fetched some. Returns whether mods were removed.
 */
export async function runPreLaunchCommand(
  instance: InstanceRecord,
  { clock, signal }: Pick<LaunchTools, 'clock' | 'signal'>,
): Promise<boolean> {
  const { preLaunchCommand } = effectiveLaunchOptions(instance, appSettings);
  if (!preLaunchCommand) return false;
  await runHook('pre-launch', preLaunchCommand, instance.directory, { clock, signal });
  signal.throwIfAborted();
  return unlessAborted(removeMaliciousMods(instance), signal);
}

/** The client mappings make crash reports readable. The game starts without them too. */
async function backfillClientMappings(version: ResolvedVersion, stop: AbortSignal): Promise<void> {
  try {
    const mappings = buildClientMappingsTask(version);
    if (!mappings || (await factsOf(mappings.path))) return;
    const job = new DownloadJob();
    job.addFiles([mappings]);
    await job.downloadAll({
      abortSignal: AbortSignal.any([stop, AbortSignal.timeout(EXTRAS_PATIENCE_MS)]),
    });
  } catch (error) {
    log.warn('Failed to download the client mappings:', errorMessage(error));
  }
}

/** Waits for a limited time. A download that takes longer goes on, for the next launch. */
async function waitForSkinAgent(stop: AbortSignal): Promise<void> {
  const patience = AbortSignal.any([stop, AbortSignal.timeout(EXTRAS_PATIENCE_MS)]);
  await endedOrAborted(getSkinAgent().ensure(), patience);
}
