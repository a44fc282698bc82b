import type { ModUpdate } from '../../../bridge/records/content.ts';
import type {
  InstallJob,
  InstallResult,
  ModpackInstallRequest,
} from '../../../bridge/records/installation.ts';
import { unlessAborted } from '../../base/abort.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { replaceableService } from '../../base/service.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import { getGames, provideInstallations } from '../../core/registry.ts';
import { installLoader } from '../loaders/loader-install.ts';
import { installOptifine } from '../loaders/optifine-install.ts';
import { neededAndMade, runProcessorsFor } from '../loaders/processors.ts';
import { installModpack } from '../packs/modpack-install.ts';
import {
  provideInstaller,
  type InstallTarget,
  type OptifineInstaller,
} from '../records/installer.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';
import { applyContentUpdates, installContentFile, type ContentTools } from './content-install.ts';
import { ContentJobs } from './content-jobs.ts';
import { installGameFiles } from './game-installer.ts';
import { runInstallJob, type InstallPlan } from './install-job.ts';
import { InstallQueue, type QueuedInstall } from './install-queue.ts';
import { namingLostFiles } from './lost-files.ts';

/** Runs all installations. The steps of each kind of installation are in their own source file. */
export class InstallationManager {
  readonly #clock: Clock;
  readonly #queue: InstallQueue;
  readonly #contentJobs: ContentJobs;
  /** Requests for modpacks that were not read yet: until then, their instances have no record. */
  readonly #unread = new Map<string, ModpackInstallRequest>();

  constructor({ clock = systemClock }: { clock?: Clock } = {}) {
    this.#clock = clock;
    const queue = new InstallQueue(clock);
    this.#queue = queue;
    this.#contentJobs = new ContentJobs(clock, (id) => queue.whenIdle(id));
  }

  /**
   * Installs a version whose JSON file names all that it needs, such as the plain game, a
   * Fabric-like loader, or a version that Forge's installer has made earlier.
   */
  installVanilla(target: InstallTarget): Promise<InstallResult> {
    return this.#install(target, {
      profile: 'vanilla',
      label: 'Vanilla install',
      async steps(run) {
        const found = getInstanceManager().findVersionToInstall(run.instanceId);
        const version = await unlessAborted(found, run.signal);
        await namingLostFiles(version, async () => {
          await installGameFiles(run, version);
          const { minecraftVersion } = getInstanceManager().getInstance(run.instanceId)!;
          await runProcessorsFor(run, version, minecraftVersion);
        });
        return { files: await neededAndMade(version), minecraftVersion: version.id };
      },
    });
  }

  /** Installs Forge or NeoForge. */
  installModded(target: InstallTarget, loader: LoaderInstallerInfo): Promise<InstallResult> {
    return this.#install(target, {
      profile: 'modpack',
      label: 'Modded install',
      steps: (run) => installLoader(run, loader),
    });
  }

  installOptifine(target: InstallTarget, optifine: OptifineInstaller): Promise<InstallResult> {
    return this.#install(target, {
      profile: 'vanilla',
      label: 'OptiFine install',
      steps: (run) => installOptifine(run, optifine),
    });
  }

  /**
   * Creates an instance from a modpack, or changes the modpack's version in an existing instance.
   * Other content, such as a mod, is added to an existing instance.
   */
  async installModpack(request: ModpackInstallRequest): Promise<InstallResult> {
    if ((request.contentType ?? 'modpack') !== 'modpack') return this.installContentFile(request);
    const { instanceId, projectName, iconUrl, mode, force = false, localFilePath } = request;
    const refusal = mode === 'update' ? whyNotNow({ instanceId, force }) : undefined;
    if (refusal) return { success: false, instanceId, error: refusal };
    if (mode !== 'update') this.#unread.set(instanceId, request);
    const result = await this.#enqueue({
      instanceId,
      type: 'modpack',
      instanceName: projectName,
      instanceIcon: iconUrl,
      run: (job, signal) =>
        runInstallJob(job, signal, {
          profile: localFilePath ? 'import' : 'modpack',
          label: 'Modpack install',
          force,
          steps: (run) => installModpack(run, request),
          clock: this.#clock,
        }),
    });
    if (getInstanceManager().getInstance(instanceId)) this.#unread.delete(instanceId);
    return result;
  }

  /** Repeats an installation that ended before its modpack was read; undefined if there is none. */
  async installUnreadModpack(instanceId: string): Promise<InstallResult | undefined> {
    const request = this.#unread.get(instanceId);
    const isFree = request && getInstanceManager().reclaimInstanceId(instanceId);
    return isFree ? this.installModpack(request) : undefined;
  }

  installContentFile(request: ModpackInstallRequest): Promise<InstallResult> {
    const { instanceId, projectName: instanceName, iconUrl: instanceIcon } = request;
    return this.#contentJobs.run(
      { instanceId, kind: 'content', instanceName, instanceIcon },
      (job, signal) => installContentFile(job, signal, request, contentTools()),
    );
  }

  async applyModUpdates(
    instanceId: string,
    updates: readonly ModUpdate[],
  ): Promise<{ applied: number; failed: number }> {
    if (updates.length === 0) return { applied: 0, failed: 0 };
    const { name = '', icon } = getInstanceManager().getInstance(instanceId) ?? {};
    return this.#contentJobs.run(
      { instanceId, kind: 'mod-update', instanceName: name, instanceIcon: icon },
      (job, signal) => applyContentUpdates(job, signal, updates, contentTools()),
    );
  }

  /** Returns the result of the installation that waits or runs; undefined if there is none. */
  getResult(instanceId: string): Promise<InstallResult> | undefined {
    return this.#queue.getResult(instanceId);
  }

  /** Cancels all jobs of the instance. Returns whether there were any. */
  cancel(instanceId: string): boolean {
    const hadContentJobs = this.#contentJobs.cancel(instanceId);
    return this.#queue.cancel(instanceId) || hadContentJobs;
  }

  /** Resolves when nothing writes into the instance's folder any more. */
  async cancelAndWait(instanceId: string): Promise<void> {
    if (this.isInstalling(instanceId)) this.cancel(instanceId);
    await Promise.all([this.#queue.whenIdle(instanceId), this.#contentJobs.whenIdle(instanceId)]);
  }

  getJob(instanceId: string): InstallJob | null {
    return this.#queue.getJob(instanceId) ?? this.#contentJobs.getJob(instanceId);
  }

  getAllJobs(): InstallJob[] {
    return [...this.#queue.getAllJobs(), ...this.#contentJobs.getAllJobs()];
  }

  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean {
    return this.getJob(instanceId) !== null;
  }

  async #install(
    { instanceId, force = false }: InstallTarget,
    plan: Omit<InstallPlan, 'force' | 'clock'>,
  ): Promise<InstallResult> {
    const refusal = whyNotNow({ instanceId, force });
    if (refusal) return { success: false, instanceId, error: refusal };
    return this.#enqueue({
      instanceId,
      type: 'vanilla',
      instanceName: getInstanceManager().getInstance(instanceId)!.name,
      run: (job, signal) => runInstallJob(job, signal, { ...plan, force, clock: this.#clock }),
    });
  }

  async #enqueue(install: QueuedInstall): Promise<InstallResult> {
    try {
      return await this.#queue.enqueue(install);
    } finally {
      // From here on, a new instance may get this id, unless a record or a folder has it.
      getInstanceManager().releaseInstanceId(install.instanceId);
    }
  }
}

function contentTools(): ContentTools {
  return { platforms: getContentPlatforms(), content: getContentManager() };
}

/** Why the instance can't be changed now; undefined if it can. */
function whyNotNow({ instanceId, force = false }: InstallTarget): string | undefined {
  if (!getInstanceManager().getInstance(instanceId)) return 'Instance not found';
  const games = getGames();
  // A repair may be part of a launch, so it is refused only while the game runs.
  const isBusy = force ? games.isRunning(instanceId) : games.isLaunchingOrRunning(instanceId);
  return isBusy ? `Instance is running: ${instanceId}` : undefined;
}

/** Only tests register another one. */
export const [getInstallationManager, registerInstallationManager] = replaceableService(
  () => new InstallationManager(),
);
provideInstallations(getInstallationManager);
provideInstaller(getInstallationManager);
