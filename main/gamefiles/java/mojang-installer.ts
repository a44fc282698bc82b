import { rm, writeFile } from 'node:fs/promises';
import type { JavaInstallResult } from '../../../bridge/records/java.ts';
import { backupPath } from '../../base/files/json-backup.ts';
import type { DownloadJobProgress } from '../downloads/job-progress.ts';
import { DownloadJob } from '../downloads/job.ts';
import type { DownloadTask } from '../downloads/task.ts';
import { buildJavaRuntimeTasks, type RuntimeFileManifest } from './file-manifest.ts';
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
    manifest: RuntimeFileManifest,
    onProgress: (progress: DownloadJobProgress) => void,
  ): Promise<JavaInstallResult> {
    const job = new DownloadJob();
    job.setPhase('java');
    job.addFiles(await this.begin(component, manifest));
    const { success, failed, failedFiles, reasons } = await job.downloadAll({ onProgress });
    if (!success) {
      return {
        success: false,
        error: `${failed} files failed to download`,
        // An antivirus program blocks only programs; a broken connection stops files of any kind.
        antivirusSuspected:
          failed > 0 && failedFiles.every(({ path }) => /\.(exe|dll)$/i.test(path)),
        failure: { scope: 'java', failed, reasons, files: failedFiles },
      };
    }
    await this.complete(component, manifest);
    return { success: true };
  }

  /** Called before the files are downloaded, and `complete` afterwards. */
  async begin(component: string, manifest: RuntimeFileManifest): Promise<DownloadTask[]> {
    if (!this.#folders.isInstalled(component)) await this.#forgetLostRuntime(component);
    await this.#runtimes.seedFromOfficialLauncher(component, manifest);
    return buildJavaRuntimeTasks(manifest, this.#folders.component(component));
  }

  /** Stores the version of a downloaded runtime and the list of its files. */
  async complete(component: string, manifest: RuntimeFileManifest): Promise<void> {
    const folders = this.#folders;
    // The saved copy of `javaw.exe` may be from an older build than the new files.
    await rm(folders.replacedExecutable(component), { force: true });
    writeRemoteManifest(folders.integrityManifest(component), manifest);
    const info = await this.#runtimes.getInfo(component);
    if (info) await writeFile(folders.versionFile(component), info.version.name);
  }

  /** Deletes the records of a runtime whose files are gone: they may not fit the new runtime. */
  async #forgetLostRuntime(component: string): Promise<void> {
    const folders = this.#folders;
    const record = folders.providerFile(component);
    const files = [
      record,
      backupPath(record),
      folders.versionFile(component),
      folders.integrityManifest(component),
    ];
    await Promise.all(files.map((file) => rm(file, { force: true })));
  }
}
