import { rmSync } from 'node:fs';
import type { Api } from '../bridge/api.ts';
import type { InstallationFailed, InstallationProgress } from '../bridge/records/installation.ts';
import type { ModdedVersionEntry, VersionEntry } from '../bridge/records/versions.ts';
import { registerLauncherImportRequests } from '../main/content/imports/requests.ts';
import { ContentManager, registerContentManager } from '../main/content/manager/content-manager.ts';
import { getContentPlatforms } from '../main/content/platforms/content-platforms.ts';
import { runDataDirStartup } from '../main/core/data-dir/startup.ts';
import { replaceEndpoints } from '../main/core/endpoints.ts';
import { DATA_DIR } from '../main/core/paths.ts';
import { getJavaRuntimeManager } from '../main/gamefiles/java/runtime-manager.ts';
import { getVersionCache } from '../main/gamefiles/versions/version-cache.ts';
import {
  InstallationManager,
  registerInstallationManager,
} from '../main/instances/install/installation-manager.ts';
import { registerInstallationRequests } from '../main/instances/install/requests.ts';
import { GameRunner, registerGameRunner } from '../main/instances/launch/game-runner.ts';
import { registerOptifineRequests } from '../main/instances/loaders/requests.ts';
import { registerPackRequests } from '../main/instances/packs/requests.ts';
import {
  createInstanceManager,
  registerInstanceManager,
  type InstanceManager,
} from '../main/instances/records/instance-manager.ts';
import { registerRecordRequests } from '../main/instances/records/requests.ts';
import type { RecordingWindow } from '../main/platform/recording-windows.ts';
import { RecordingPlatform } from '../main/platform/recording.ts';
import { gamesThatRun } from './games.ts';
import { ManualClock } from './manual-clock.ts';
import { openPage } from './page.ts';
import { startServices, type Services } from './services/all.ts';
import { StandIn } from './services/server.ts';
import { until } from './until.ts';

/** The real installation code with stand-in services, and the events that a page gets from it. */
export class Installations {
  readonly services: Services;
  readonly api: Api;
  readonly window: RecordingWindow;
  instances!: InstanceManager;
  /** Limits the waits for content platforms. It stands still: a busy machine makes them slow. */
  readonly clock = new ManualClock(Date.now());
  /** Stands still too: else, old jobs would look for their files in the folder of the next test. */
  installerClock = new ManualClock();
  installer = new InstallationManager({ clock: this.installerClock });
  /** Oldest first. */
  readonly progress: InstallationProgress[] = [];
  /** Ids of the instances whose installation is complete, and failures. */
  readonly ends: (string | InstallationFailed)[] = [];
  /** Ids of the versions whose files the next launch must check; undefined stands for all. */
  readonly checkedAnew: (string | undefined)[] = [];
  /** Ids of the instances whose games run. */
  playing: string[] = [];

  private constructor(services: Services) {
    this.services = services;
    const platform = new RecordingPlatform();
    this.api = openPage(platform);
    this.window = platform.windows.list()[0]!;
    this.api.installation.onProgress((each) => void this.progress.push(each));
    this.api.installation.onComplete(({ instanceId }) => void this.ends.push(instanceId));
    this.api.installation.onError((failure) => void this.ends.push(failure));
  }

  static async start(): Promise<Installations> {
    const services = await startServices();
    replaceEndpoints(services.endpoints);
    runDataDirStartup();
    const installations = new Installations(services);
    const runner = gamesThatRun(() => installations.playing);
    // After each installation, the real runner looks for its files.
    const real = new GameRunner({ java: getJavaRuntimeManager() });
    runner.isInstalled = (id) => real.isInstalled(id);
    runner.invalidateVerificationCache = (id) => {
      installations.checkedAnew.push(id);
      real.invalidateVerificationCache(id);
    };
    registerGameRunner(() => runner);
    const { clock } = installations;
    const content = new ContentManager({ platforms: getContentPlatforms(), clock });
    registerContentManager(() => content);
    return installations;
  }

  /** Begins anew with an empty data folder. */
  async reset(): Promise<void> {
    await this.#endJobs();
    rmSync(DATA_DIR, { recursive: true, force: true });
    for (const service of Object.values(this.services)) {
      if (!(service instanceof StandIn)) continue;
      service.recover();
      service.requests.length = 0;
    }
    getVersionCache().clearCache();
    for (const list of [this.progress, this.ends, this.checkedAnew]) list.length = 0;
    this.playing = [];
    this.installerClock = new ManualClock();
    this.installer = new InstallationManager({ clock: this.installerClock });
    registerInstallationManager(() => this.installer);
    const instances = createInstanceManager();
    registerInstanceManager(() => instances);
    this.instances = instances;
    registerRecordRequests();
    registerInstallationRequests();
    registerOptifineRequests();
    registerPackRequests();
    registerLauncherImportRequests();
    await instances.initialize();
  }

  /** Jobs that a test didn't wait for would write into the next test's folder. */
  async #endJobs(): Promise<void> {
    const jobs = this.installer.getAllJobs();
    await Promise.all(jobs.map(({ instanceId }) => this.installer.cancelAndWait(instanceId)));
  }

  /** Doesn't wait for the instance's installation. */
  async create(name: string, versionEntry: VersionEntry | ModdedVersionEntry): Promise<string> {
    return (await this.instances.createInstance({ name, versionEntry })).id;
  }

  /** Waits until no installation of the instance is running or queued. */
  async ended(id: string): Promise<void> {
    await until(() => {
      if (this.installer.isInstalling(id)) throw new Error(`${id} is being installed`);
    });
  }

  isComplete(id: string): boolean | undefined {
    return this.instances.getInstance(id)?.installComplete;
  }
}
