import type { InstallJob, InstallResult } from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { replaceableService } from '../../base/service.ts';
import { getGames, provideInstallations } from '../../core/registry.ts';
import { installLoader } from '../loaders/loader-install.ts';
import { installOptifine } from '../loaders/optifine-install.ts';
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
    const record = getInstanceManager().getInstance(instanceId);
    if (!record) return { success: false, instanceId, error: 'Instance not found' };
    // Not while it is launched: a launch may repair what it needs.
    if (getGames().isRunning(instanceId)) {
      return { success: false, instanceId, error: `Instance is running: ${instanceId}` };
    }
    return this.#enqueue({
      instanceId,
      type: 'vanilla',
      instanceName: record.name,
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

export const [getInstallationManager, registerInstallationManager] = replaceableService(
  () => new InstallationManager(),
);
provideInstallations(getInstallationManager);
provideInstaller(getInstallationManager);
