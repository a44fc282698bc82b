import { existsSync, readdirSync } from 'node:fs';
import { intelRuntime } from '../../../bridge/intel-runtimes.ts';
import type {
  JavaInstallResult,
  JavaRuntimeInfo,
  JavaVerifyResult,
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
import { isWorkGoingOn } from '../../core/idle-checks.ts';
import { RUNTIME_DIR } from '../../core/paths.ts';
import { classifyDownloadError, groupFailureReasons } from '../downloads/failures.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import type { DownloadTask } from '../downloads/task.ts';
import { hostPlatform, type Platform } from '../libraries/platform.ts';
import { isHiddenComponent, JAVA_WRAPPER_COMPONENT } from './components.ts';
import { DiscoClient } from './disco-client.ts';
import { DiscoInstaller } from './disco-installer.ts';
import type { RuntimeFileManifest } from './file-manifest.ts';
import { IntegrityChecks } from './integrity-checks.ts';
import { MojangInstaller } from './mojang-installer.ts';
import { MojangRuntimes } from './mojang-runtimes.ts';
import { olderRuntime } from './older-java.ts';
import { readProviderMetadata, type JavaProviderMetadata } from './provider-metadata.ts';
import { RuntimeFolders } from './runtime-folders.ts';
import { RuntimeSources, type RuntimeSource } from './runtime-sources.ts';

const log = createLogger('Java');

export interface JavaRepairResult {
  skipped: boolean;
  corrupted: boolean;
  repaired: boolean;
  success: boolean;
  error?: string;
}

/** Installs, checks, repairs and updates the Java runtimes that game versions ask for. */
export class JavaRuntimeManager {
  readonly #folders: RuntimeFolders;
  readonly #mojang: MojangRuntimes;
  readonly #mojangInstaller: MojangInstaller;
  readonly #sources: RuntimeSources;
  readonly #discoInstaller: DiscoInstaller;
  readonly #checks: IntegrityChecks;
  readonly #isInUse: () => boolean;
  readonly #installOnce = singleFlight<JavaInstallResult>();
  /** One limiter for each runtime: its files are changed by one task at a time. */
  readonly #changes = new Map<string, Limiter>();
  /** Runtimes that were used since `installUpdates` last looked for newer builds. */
  readonly #used = new Set<string>();
  /** Runtimes whose installation has begun, but has received no data yet. */
  readonly #awaited = new Set<string>();

  constructor(options: {
    runtimeDir: string;
    platform: Platform;
    now?: () => number;
    /** Whether a game or an installer is running: it may still need files of its runtime. */
    isInUse?: () => boolean;
  }) {
    const { runtimeDir, platform, now = Date.now } = options;
    this.#isInUse = options.isInUse ?? (() => false);
    this.#folders = new RuntimeFolders(runtimeDir, platform);
    this.#mojang = new MojangRuntimes({ folders: this.#folders, now });
    this.#mojangInstaller = new MojangInstaller(this.#folders, this.#mojang);
    this.#sources = new RuntimeSources({
      folders: this.#folders,
      mojang: this.#mojang,
      disco: new DiscoClient({ runtimeDir, now }),
    });
    this.#discoInstaller = new DiscoInstaller(this.#folders);
    this.#checks = new IntegrityChecks(this.#folders, this.#mojang);
  }

  isInstalled(component: string): boolean {
    return this.#folders.isRuntimeName(component) && this.#folders.isInstalled(component);
  }

  isAvailable(component: string): Promise<boolean> {
    return this.#sources.isAvailable(component);
  }

  getExecutablePath(component: string): string | null {
    return this.isInstalled(component) ? this.#folders.executable(component) : null;
  }

  /** Returns the Java for programs without a window, which need no graphics-card wrapper. */
  getHeadlessExecutablePath(component: string): string | null {
    if (!this.#folders.isRuntimeName(component)) return null;
    const replaced = this.#folders.replacedExecutable(component);
    const isReplaced =
      this.#folders.platform.os === 'windows' &&
      component !== JAVA_WRAPPER_COMPONENT &&
      existsSync(replaced);
    return isReplaced ? replaced : this.getExecutablePath(component);
  }

  getComponentDirectory(component: string): string {
    this.#assertName(component);
    return this.#folders.component(component);
  }

  getInstalledComponents(): string[] {
    return this.#componentFolders()
      .filter((name) => !isHiddenComponent(name))
      .flatMap((name) => [name, intelRuntime(name)])
      .filter((name) => this.isInstalled(name));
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
    return this.#folders.isRuntimeName(component)
      ? this.#folders.installedVersion(component)
      : null;
  }

  getInstalledProviderMetadata(component: string): JavaProviderMetadata | null {
    if (!this.#folders.isRuntimeName(component)) return null;
    return readProviderMetadata(this.#folders.providerFile(component));
  }

  getDiskUsage(): Promise<number> {
    return folderSize(this.#folders.root);
  }

  getRuntimeInfo(component: string): Promise<JavaRuntimeInfo | null> {
    return this.#mojang.getInfo(component);
  }

  /** The list of files of the game vendor's runtime. Fails if the list can't be fetched. */
  fetchManifest(component: string): Promise<RuntimeFileManifest> {
    return this.#mojang.fetchManifest(component);
  }

  /** The Java version of a runtime that is installed or offered; null if unknown. */
  async findMajor(component: string): Promise<number | null> {
    return this.#folders.isRuntimeName(component) ? this.#sources.findMajor(component) : null;
  }

  /** Remembers which Java version a runtime has, in case the vendor's list doesn't name it. */
  expectMajor(component: string, major: number): void {
    this.#sources.expectMajor(component, major);
  }

  /** The runtime of the game vendor that has this Java version. */
  componentForMajor(major: number): Promise<string | null> {
    return this.#mojang.componentForMajor(major);
  }

  async getInstallSource(component: string): Promise<'mojang' | 'disco' | null> {
    return (await this.#sources.choose(component))?.provider ?? null;
  }

  whyNotAvailable(component: string): Error {
    return this.#sources.whyNotAvailable(component);
  }

  /** Installs or reinstalls a runtime. Calls made meanwhile return the same result. */
  downloadComponent(component: string): Promise<JavaInstallResult> {
    const install = async (): Promise<JavaInstallResult> => {
      this.#awaited.add(component);
      try {
        return await this.#alone(component, () => this.#install(component));
      } catch (error) {
        return reportFailure(component, failureOf(component, error));
      } finally {
        this.#awaited.delete(component);
      }
    };
    return this.#installOnce(install, component);
  }

  /** Whether the runtime's installation has begun, but has received no data yet. */
  isAwaited(component: string): boolean {
    return this.#awaited.has(component);
  }

  /**
   * Installs the game vendor's runtime as part of a larger download. `download` is called with the
   * runtime's files, or with none if the runtime has been installed in the meantime.
   */
  async installWith(
    component: string,
    manifest: RuntimeFileManifest,
    download: (files: DownloadTask[]) => Promise<void>,
  ): Promise<void> {
    this.#assertName(component);
    await this.#alone(component, async () => {
      if (this.isInstalled(component)) return download([]);
      await download(await this.#mojangInstaller.begin(component, manifest));
      try {
        await this.#mojangInstaller.complete(component, manifest);
      } catch (error) {
        // The next check writes the list of the runtime's files if it is missing.
        log.warn('Java manifest backfill failed:', errorMessage(error));
      }
      broadcastToWindows('java:install-complete', { component });
    });
  }

  async deleteComponent(component: string): Promise<SuccessResult> {
    try {
      this.#assertName(component);
      // Java 8 may be there in two builds. Players see them as one, so both are deleted.
      for (const each of new Set([olderRuntime(component), component])) {
        await this.#alone(each, async () => {
          await this.#checks.cancel(each);
          await removeAll(this.#folders.everythingOf(each));
        });
      }
      return { success: true };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  }

  /** With `useCache`, files that look unchanged since the last check aren't read again. */
  async verifyComponent(
    component: string,
    { useCache = false }: { useCache?: boolean } = {},
  ): Promise<JavaVerifyResult> {
    this.#assertName(component);
    return this.#checks.verify(component, { useCache });
  }

  /**
   * Installs newer builds of the runtimes that were used. Called after a game, when nobody has to wait
   * for it.
   */
  async installUpdates(): Promise<void> {
    const used = [...this.#used];
    this.#used.clear();
    for (const component of used) {
      try {
        await this.#alone(component, () => this.#update(component));
      } catch (error) {
        log.warn(`Java runtime "${component}" could not be updated:`, errorMessage(error));
      }
    }
  }

  /** Checks a runtime, and repairs it if needed. Without `useCache`, every file is read. */
  async verifyAndRepair(
    component: string,
    onCorrupted?: (damage: JavaVerifyResult) => void,
    { useCache = true }: { useCache?: boolean } = {},
  ): Promise<JavaRepairResult> {
    const sound = { skipped: false, corrupted: false, repaired: false, success: true };
    this.#used.add(component);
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
    this.#assertName(component);
    const source = await this.#sources.choose(component);
    if (!source) return failureOf(component, this.whyNotAvailable(component));
    let result = await this.#installFrom(source, component);
    const isLost = !result.success && source.provider === 'disco' && !this.isInstalled(component);
    if (isLost && (await this.#mojang.isAvailable(component))) {
      log.warn(`${source.pkg.filename} can't be had, installing the game vendor's runtime instead`);
      result = await this.#installFrom({ provider: 'mojang' }, component);
    }
    if (!result.success) return reportFailure(component, result);
    broadcastToWindows('java:install-complete', { component });
    broadcastToWindows('download:complete', { instanceId: component });
    return result;
  }

  async #installFrom(source: RuntimeSource, component: string): Promise<JavaInstallResult> {
    const onProgress = (progress: DownloadJobProgress): void => {
      if (progress.bytesDownloaded > 0) this.#awaited.delete(component);
      reportProgress(component, progress);
    };
    if (source.provider === 'disco') {
      return this.#discoInstaller.install(component, source.pkg, { onProgress });
    }
    const manifest = await this.fetchManifest(component);
    return this.#mojangInstaller.install(component, manifest, onProgress);
  }

  async #update(component: string): Promise<void> {
    const pkg = this.isInstalled(component) && (await this.#sources.findUpdate(component));
    if (!pkg || this.#isInUse()) return;
    const result = await this.#discoInstaller.install(component, pkg, {
      mayReplace: () => !this.#isInUse(),
    });
    if (!result.success) throw new Error(result.error);
    broadcastToWindows('java:install-complete', { component });
  }

  #alone<T>(component: string, change: () => Promise<T>): Promise<T> {
    const limiter = this.#changes.get(component) ?? createLimiter(1);
    this.#changes.set(component, limiter);
    return limiter(change);
  }

  #assertName(component: string): void {
    if (this.#folders.isRuntimeName(component)) return;
    throw new Error(`Invalid Java component: ${component}`);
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
      isInUse: isWorkGoingOn,
    }),
);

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

/** Adds the reason if a request failed, so that the player learns of connection problems. */
function failureOf(component: string, error: unknown): InstallFailure {
  const raw = errorMessage(error);
  const cause = error instanceof Error ? error.cause : undefined;
  if (!(cause instanceof FetchError)) return { success: false, error: raw };
  const files = [{ path: component, raw, ...classifyDownloadError(cause) }];
  const reasons = groupFailureReasons(files);
  return { success: false, error: raw, failure: { scope: 'java', failed: 1, reasons, files } };
}

function reportFailure(component: string, failure: InstallFailure): InstallFailure {
  const { success: _, ...details } = failure;
  broadcastToWindows('download:error', { instanceId: component, ...details });
  return failure;
}
