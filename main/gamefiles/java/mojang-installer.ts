import { rm, writeFile } from 'node:fs/promises';
import type { JavaInstallResult } from '../../../bridge/records/java.ts';
import { backupPath } from '../../core/files/json-backup.ts';
import { DownloadJob } from '../downloads/job.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import { buildJavaRuntimeTasks } from './file-manifest.ts';
import { writeRemoteManifest } from './integrity-manifest.ts';
import type { MojangRuntimes } from './mojang-runtimes.ts';
import type { RuntimeFolders } from './runtime-folders.ts';

/** Downloads the game vendor's own runtimes, file by file. */
export class MojangInstaller {
  readonly #folders: RuntimeFolders;
  readonly #runtimes: MojangRuntimes;

  constructor(folders: RuntimeFolders, runtimes: MojangRuntimes) {
    this.#folders = folders;
    this.#runtimes = runtimes;
  }

  async install(
    component: string,
    onProgress: (progress: DownloadJobProgress) => void,
  ): Promise<JavaInstallResult> {
    const folders = this.#folders;
    const manifest = await this.#runtimes.getManifest(component);
    if (!manifest) return { success: false, error: `Failed to get manifest for ${component}` };
    if (!folders.isInstalled(component)) await this.forgetOtherProvider(component);
    await this.#runtimes.seedFromOfficialLauncher(component, manifest);

    const job = new DownloadJob();
    job.setPhase('java');
    job.addFiles(buildJavaRuntimeTasks(manifest, folders.component(component)));
    const { success, failed, failedFiles, reasons } = await job.downloadAll({ onProgress });
    if (!success) {
      return {
        success: false,
        error: `${failed} files failed to download`,
        antivirusSuspected: failedFiles.some(({ path }) => /\.(exe|dll)$/i.test(path)),
        failure: { scope: 'java', failed, reasons, files: failedFiles },
      };
    }
    // The new files may differ from those that the saved copy was made of.
    await rm(folders.replacedExecutable(component), { force: true });
    writeRemoteManifest(folders.integrityManifest(component), manifest);
    const info = await this.#runtimes.getInfo(component);
    if (info) await writeFile(folders.versionFile(component), info.version.name);
    return { success: true };
  }

  /** Records that a lost third-party runtime left would claim the new files as its own. */
  async forgetOtherProvider(component: string): Promise<void> {
    const record = this.#folders.providerFile(component);
    const files = [record, backupPath(record), this.#folders.versionFile(component)];
    await Promise.all(files.map((file) => rm(file, { force: true })));
  }
}
