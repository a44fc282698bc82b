import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  JavaInstallResult,
  JavaRuntimeInfo,
  JavaSource,
  JavaVerifyResult,
  ThirdPartyJavaProvider,
} from '../../../bridge/records/java.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorMessage } from '../../base/errors.ts';
import { folderSize } from '../../base/files/folder-size.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { createLimiter, type Limiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { service } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { RUNTIME_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';
import { appSettings } from '../../core/settings.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import type { DownloadTask } from '../downloads/task.ts';
import { hostPlatform, type Platform } from '../libraries/platform.ts';
import {
  compareJavaVersions,
  isComponentName,
  isHiddenComponent,
  JAVA_WRAPPER_COMPONENT,
  javaMajorFromVersionName,
} from './components.ts';
import { DiscoClient, type DiscoPackage } from './disco-client.ts';
import { DiscoInstaller } from './disco-installer.ts';
import type { RuntimeFileManifest } from './file-manifest.ts';
import { IntegrityChecks } from './integrity-checks.ts';
import { MojangInstaller } from './mojang-installer.ts';
import { MojangRuntimes } from './mojang-runtimes.ts';
import { readProviderMetadata, type JavaProviderMetadata } from './provider-metadata.ts';
import { RuntimeFolders } from './runtime-folders.ts';

const log = createLogger('Java');

type ProviderChoice = { provider: 'mojang' } | { provider: 'disco'; pkg: DiscoPackage };

export interface JavaRepairResult {
  skipped: boolean;
  corrupted: boolean;
  repaired: boolean;
  success: boolean;
  /** A newer build was installed. */
  updated?: boolean;
  error?: string;
}

/** Installs, checks, repairs and updates the Java runtimes that game versions ask for. */
export class JavaRuntimeManager {
  readonly #folders: RuntimeFolders;
  readonly #mojang: MojangRuntimes;
  readonly #mojangInstaller: MojangInstaller;
  readonly #discoClient: DiscoClient;
  readonly #discoInstaller: DiscoInstaller;
  readonly #checks: IntegrityChecks;
  readonly #updatePatienceMs: number;
  readonly #isGameRunning: () => boolean;
  readonly #installOnce = singleFlight<JavaInstallResult>();
  /** By component: whoever changes its files does so alone. */
  readonly #changes = new Map<string, Limiter>();

  constructor(options: {
    runtimeDir: string;
    platform: Platform;
    now?: () => number;
    /** A game waits to be launched while the catalogue is asked for a newer build. */
    updatePatienceMs?: number;
    isGameRunning?: () => boolean;
  }) {
    const { runtimeDir, platform, now = Date.now } = options;
    this.#updatePatienceMs = options.updatePatienceMs ?? 2000;
    this.#isGameRunning = options.isGameRunning ?? (() => false);
    this.#folders = new RuntimeFolders(runtimeDir, platform);
    this.#mojang = new MojangRuntimes({ folders: this.#folders, now });
    this.#mojangInstaller = new MojangInstaller(this.#folders, this.#mojang);
    this.#discoClient = new DiscoClient({ platform, runtimeDir, now });
    this.#discoInstaller = new DiscoInstaller(this.#folders);
    this.#checks = new IntegrityChecks(this.#folders, this.#mojang);
  }

  isInstalled(component: string): boolean {
    return isComponentName(component) && this.#folders.isInstalled(component);
  }

  async isAvailable(component: string): Promise<boolean> {
    if (await this.#mojang.isAvailable(component)) return true;
    return (
      component !== JAVA_WRAPPER_COMPONENT && (await this.#pickDiscoPackage(component)) !== null
    );
  }

  getExecutablePath(component: string): string | null {
    return this.isInstalled(component) ? this.#folders.executable(component) : null;
  }

  /** For programs without a window: not the stand-in that asks for the graphics card. */
  getHeadlessExecutablePath(component: string): string | null {
    if (!isComponentName(component)) return null;
    const replaced = this.#folders.replacedExecutable(component);
    const isReplaced =
      this.#folders.platform.os === 'windows' &&
      component !== JAVA_WRAPPER_COMPONENT &&
      existsSync(replaced);
    return isReplaced ? replaced : this.getExecutablePath(component);
  }

  /** The runtime's own folder. */
  getComponentDirectory(component: string): string {
    assertComponentName(component);
    return this.#folders.component(component);
  }

  getInstalledComponents(): string[] {
    return this.#componentFolders().filter(
      (name) => !isHiddenComponent(name) && this.isInstalled(name),
    );
  }

  getAllComponents(): Promise<string[]> {
    return this.#mojang.getAllComponents();
  }

  async getAvailableComponents(): Promise<string[]> {
    const all = await this.getAllComponents();
    const available = await Promise.all(all.map((component) => this.isAvailable(component)));
    return all.filter((_, at) => available[at]);
  }

  getInstalledVersion(component: string): string | null {
    return isComponentName(component) ? this.#folders.installedVersion(component) : null;
  }

  getInstalledProviderMetadata(component: string): JavaProviderMetadata | null {
    if (!isComponentName(component)) return null;
    return readProviderMetadata(this.#folders.providerFile(component));
  }

  getDiskUsage(): Promise<number> {
    return folderSize(this.#folders.root);
  }

  getRuntimeInfo(component: string): Promise<JavaRuntimeInfo | null> {
    return this.#mojang.getInfo(component);
  }

  /** Of the files of the game vendor's runtime. Fails with the reason when there is none. */
  fetchManifest(component: string): Promise<RuntimeFileManifest> {
    return this.#mojang.fetchManifest(component);
  }

  /** The runtime of the game vendor that has this Java version. */
  componentForMajor(major: number): Promise<string | null> {
    return this.#mojang.componentForMajor(major);
  }

  async getComponentMajorVersion(component: string): Promise<number | null> {
    const info = await this.#mojang.getInfo(component);
    return info && javaMajorFromVersionName(info.version.name);
  }

  async resolveMajorVersion(component: string): Promise<number | null> {
    return (
      (await this.getComponentMajorVersion(component)) ??
      javaMajorFromVersionName(this.getInstalledVersion(component) ?? '') ??
      this.getInstalledProviderMetadata(component)?.majorVersion ??
      null
    );
  }

  async getSourcePreference(component: string): Promise<JavaSource> {
    const major = await this.resolveMajorVersion(component);
    return (major !== null && appSettings.javaSourceOverrides[major]) || 'auto';
  }

  async getInstallSource(component: string): Promise<'mojang' | 'disco' | null> {
    return (await this.decideInstallProvider(component))?.provider ?? null;
  }

  async decideInstallProvider(component: string): Promise<ProviderChoice | null> {
    const mojang = async (): Promise<ProviderChoice | null> =>
      (await this.#mojang.isAvailable(component)) ? { provider: 'mojang' } : null;
    if (component === JAVA_WRAPPER_COMPONENT) return mojang();

    if (this.isInstalled(component)) {
      const installed = this.getInstalledProviderMetadata(component);
      if (installed) {
        const { majorVersion, provider } = installed;
        return discoChoice(await this.#discoClient.pickPackage(majorVersion, provider));
      }
      const same = await mojang();
      if (same) return same;
    }

    const preference = await this.getSourcePreference(component);
    const distribution = preference === 'temurin' || preference === 'zulu' ? preference : undefined;
    const disco = async (): Promise<ProviderChoice | null> =>
      discoChoice(await this.#pickDiscoPackage(component, distribution));
    const isDiscoFirst =
      distribution !== undefined || (preference !== 'mojang' && appSettings.preferThirdPartyJava);
    return isDiscoFirst
      ? ((await disco()) ?? (await mojang()))
      : ((await mojang()) ?? (await disco()));
  }

  /** Says why nobody offers a component: there is none, or nobody can be asked. */
  whyNotAvailable(component: string): Error {
    const { platform, platformKey } = this.#folders;
    const cause = this.#mojang.unreachable ?? this.#discoClient.unreachable;
    if (cause instanceof FetchError && cause.isRetryable) {
      const message = `Java component ${component} can't be had now: ${cause.message}`;
      return new Error(message, { cause });
    }
    const machine = `${platform.os} ${platform.arch} (mojang key: ${platformKey})`;
    return new Error(`Java component ${component} is not available for ${machine}`);
  }

  /** Installs or reinstalls; whoever asks while that runs gets the same result. */
  downloadComponent(component: string): Promise<JavaInstallResult> {
    const install = (): Promise<JavaInstallResult> =>
      this.#alone(component, () => this.#install(component)).catch((error: unknown) =>
        reportFailure(component, { success: false, error: errorMessage(error) }),
      );
    return this.#installOnce(install, component);
  }

  /**
   * Installs the game vendor's runtime in the course of a larger download, which gets its files:
   * none when somebody else has installed it meanwhile.
   */
  async installWith(
    component: string,
    manifest: RuntimeFileManifest,
    download: (files: DownloadTask[]) => Promise<void>,
  ): Promise<void> {
    assertComponentName(component);
    await this.#alone(component, async () => {
      if (this.isInstalled(component)) return download([]);
      await download(await this.#mojangInstaller.begin(component, manifest));
      try {
        await this.#mojangInstaller.complete(component, manifest);
      } catch (error) {
        // The next check makes up for it.
        log.warn('Java manifest backfill failed:', errorMessage(error));
      }
    });
  }

  /** Removes the runtime for every platform. */
  async deleteComponent(component: string): Promise<SuccessResult> {
    try {
      assertComponentName(component);
      await this.#alone(component, async () => {
        await this.#checks.cancel(component);
        await removeAll(path.join(this.#folders.root, component));
      });
      return { success: true };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  }

  /** Without the cache every file is read. */
  async verifyComponent(
    component: string,
    { useCache = false }: { useCache?: boolean } = {},
  ): Promise<JavaVerifyResult> {
    assertComponentName(component);
    return this.#checks.verify(component, { useCache });
  }

  async hasDiscoUpdate(component: string): Promise<boolean> {
    const installed = this.getInstalledProviderMetadata(component);
    if (!installed) return false;
    const { majorVersion, provider, javaVersion } = installed;
    const latest = await Promise.race([
      this.#discoClient.getLatestVersion(majorVersion, provider).catch((error: unknown) => {
        log.warn(`No updates known for Java runtime "${component}":`, errorMessage(error));
        return null;
      }),
      sleep(this.#updatePatienceMs, null, { ref: false }),
    ]);
    if (!latest || compareJavaVersions(latest, javaVersion) <= 0) return false;
    log.info(
      `Java runtime "${component}" has an update: ${javaVersion} -> ${latest} (${provider})`,
    );
    return true;
  }

  /**
   * Before every launch: a newer build is installed, and damaged files are replaced. Without the
   * cache every file is read.
   */
  async verifyAndRepair(
    component: string,
    onCorrupted?: (damage: JavaVerifyResult) => void,
    { useCache = true }: { useCache?: boolean } = {},
  ): Promise<JavaRepairResult> {
    const sound = { skipped: false, corrupted: false, repaired: false, success: true };
    // A game that runs may still need a file of the build that would go.
    const mayUpdate = this.isInstalled(component) && !this.#isGameRunning();
    if (mayUpdate && (await this.hasDiscoUpdate(component))) {
      const update = await this.downloadComponent(component);
      if (update.success) return { ...sound, updated: true };
      log.warn(
        `Java runtime "${component}" update failed, launching current version:`,
        update.error,
      );
    }
    if (!(await this.#checks.ensureManifest(component))) return { ...sound, skipped: true };
    this.#folders.restoreExecutableBit(component);
    const damage = await this.#checks.verify(component, { useCache });
    if (damage.missing.length === 0 && damage.mismatched.length === 0) return sound;

    onCorrupted?.(damage);
    const repair = await this.downloadComponent(component);
    return {
      skipped: false,
      corrupted: true,
      repaired: repair.success,
      success: repair.success,
      ...(!repair.success && { error: repair.error }),
    };
  }

  async #install(component: string): Promise<JavaInstallResult> {
    assertComponentName(component);
    const choice = await this.decideInstallProvider(component);
    if (!choice) return { success: false, error: this.whyNotAvailable(component).message };
    const onProgress = (progress: DownloadJobProgress): void => reportProgress(component, progress);
    let result: JavaInstallResult;
    if (choice.provider === 'disco') {
      result = await this.#discoInstaller.install(component, choice.pkg, onProgress);
    } else {
      const manifest = await this.fetchManifest(component);
      result = await this.#mojangInstaller.install(component, manifest, onProgress);
    }
    if (!result.success) return reportFailure(component, result);
    broadcastToWindows('java:install-complete', { component });
    broadcastToWindows('download:complete', { instanceId: component });
    return result;
  }

  #alone<T>(component: string, change: () => Promise<T>): Promise<T> {
    const limiter = this.#changes.get(component) ?? createLimiter(1);
    this.#changes.set(component, limiter);
    return limiter(change);
  }

  async #pickDiscoPackage(
    component: string,
    distribution?: ThirdPartyJavaProvider,
  ): Promise<DiscoPackage | null> {
    const major = await this.getComponentMajorVersion(component);
    return major === null ? null : this.#discoClient.pickPackage(major, distribution);
  }

  #componentFolders(): string[] {
    try {
      return readdirSync(this.#folders.root);
    } catch {
      // No runtime was ever installed.
      return [];
    }
  }
}

export const getJavaRuntimeManager = service(
  () =>
    new JavaRuntimeManager({
      runtimeDir: RUNTIME_DIR,
      platform: hostPlatform(),
      isGameRunning: () => getGames().getRunningCount() > 0,
    }),
);

function discoChoice(pkg: DiscoPackage | null): ProviderChoice | null {
  return pkg && { provider: 'disco', pkg };
}

function assertComponentName(component: string): void {
  if (!isComponentName(component)) throw new Error(`Invalid Java component: ${component}`);
}

function reportProgress(component: string, progress: DownloadJobProgress): void {
  broadcastToWindows('download:progress', {
    instanceId: component,
    phase: 'installing_java',
    currentFile: progress.currentFile,
    current: progress.filesCompleted,
    total: progress.filesTotal,
    speed: progress.speed,
    percentage: progress.percentage,
    bytesDownloaded: progress.bytesDownloaded,
    bytesTotal: progress.bytesTotal,
  });
}

type InstallFailure = Extract<JavaInstallResult, { success: false }>;

function reportFailure(component: string, failure: InstallFailure): InstallFailure {
  const { success: _, ...details } = failure;
  broadcastToWindows('download:error', { instanceId: component, ...details });
  return failure;
}
