import type {
  InstallJob,
  InstallResult,
  ModpackInstallRequest,
} from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { replaceableService } from '../../base/service.ts';
import { getGames, provideInstallations } from '../../core/registry.ts';
import { installLoader } from '../loaders/loader-install.ts';
import { installOptifine } from '../loaders/optifine-install.ts';
import { installModpack } from '../packs/modpack-install.ts';
import {
  provideInstaller,
  type InstallTarget,
  type OptifineInstaller,
} from '../records/installer.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';
import { installGameVersion } from './game-version-install.ts';
import { runInstallJob, type InstallPlan } from './install-job.ts';
import { InstallQueue, type QueuedInstall } from './install-queue.ts';

/** Everything that writes game files into instances. Each kind of installation has its own file. */
export class InstallationManager {
  readonly #queue: InstallQueue;

  constructor({ clock = systemClock }: { clock?: Clock } = {}) {
    this.#queue = new InstallQueue(clock);
  }

  /** A version whose description holds all that it needs, that of a Fabric-like loader too. */
  installVanilla(target: InstallTarget, version: ResolvedVersion): Promise<InstallResult> {
    return this.#install(target, {
      profile: 'vanilla',
      label: 'Vanilla install',
      steps: (run) => installGameVersion(run, version),
    });
  }

  /** Forge or NeoForge. */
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

  /** A new instance, or another version of the pack of one that is there. */
  async installModpack(request: ModpackInstallRequest): Promise<InstallResult> {
    const { instanceId, projectName, iconUrl, mode, force = false, localFilePath } = request;
    const refusal = mode === 'update' ? whyNotNow(instanceId) : undefined;
    if (refusal) return { success: false, instanceId, error: refusal };
    return this.#enqueue({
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
        }),
    });
  }

  /** Answers whether there was something to cancel. */
  cancel(instanceId: string): boolean {
    return this.#queue.cancel(instanceId);
  }

  /** Resolves when nothing writes into the instance's folder any more. */
  async cancelAndWait(instanceId: string): Promise<void> {
    const idle = this.#queue.whenIdle(instanceId);
    if (this.isInstalling(instanceId)) this.cancel(instanceId);
    await idle;
  }

  getJob(instanceId: string): InstallJob | null {
    return this.#queue.getJob(instanceId);
  }

  getAllJobs(): InstallJob[] {
    return this.#queue.getAllJobs();
  }

  /** Whether a job of the instance waits or runs. */
  isInstalling(instanceId: string): boolean {
    return this.getJob(instanceId) !== null;
  }

  async #install(
    { instanceId, force = false }: InstallTarget,
    plan: Omit<InstallPlan, 'force'>,
  ): Promise<InstallResult> {
    const refusal = whyNotNow(instanceId);
    if (refusal) return { success: false, instanceId, error: refusal };
    return this.#enqueue({
      instanceId,
      type: 'vanilla',
      instanceName: getInstanceManager().getInstance(instanceId)!.name,
      run: (job, signal) => runInstallJob(job, signal, { ...plan, force }),
    });
  }

  async #enqueue(install: QueuedInstall): Promise<InstallResult> {
    try {
      return await this.#queue.enqueue(install);
    } finally {
      // From here on only a record or a folder keeps the id from others.
      getInstanceManager().releaseInstanceId(install.instanceId);
    }
  }
}

/** What keeps an instance that should be there from being changed. A launch may repair it. */
function whyNotNow(instanceId: string): string | undefined {
  if (!getInstanceManager().getInstance(instanceId)) return 'Instance not found';
  return getGames().isRunning(instanceId) ? `Instance is running: ${instanceId}` : undefined;
}

export const [getInstallationManager, registerInstallationManager] = replaceableService(
  () => new InstallationManager(),
);
provideInstallations(getInstallationManager);
provideInstaller(getInstallationManager);
