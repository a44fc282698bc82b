import { existsSync } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import { TEMP_SUFFIX } from '../../base/files/atomic.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { isSamePath, safeJoinInside } from '../../base/files/safe-paths.ts';
import { listFilesRecursive } from '../../base/files/walk.ts';
import { contentTask } from '../../gamefiles/downloads/task-kinds.ts';
import { downloadFiles } from '../install/download-files.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { modpackDir, modpackFile } from '../records/instance-folders.ts';

/** The folder in which a pack's files are prepared before they are moved into the instance. */
export class PackWorkspace {
  readonly #folder: string;
  readonly packFile: string;
  /** The folder for the pack's new files. Its subfolders are the instance's, such as "mods". */
  readonly newFiles: string;

  constructor(instanceDir: string) {
    this.#folder = modpackDir(instanceDir);
    this.packFile = modpackFile(instanceDir);
    this.newFiles = path.join(this.#folder, 'files');
  }

  /** Downloads the pack, or copies the player's own file, which stays as it is. */
  async fetchPack(run: InstallRun, request: ModpackInstallRequest): Promise<void> {
    const { localFilePath, downloadUrl, filename } = request;
    await mkdir(this.#folder, { recursive: true });
    if (localFilePath) {
      if (!existsSync(localFilePath)) throw new Error('Imported modpack file no longer exists.');
      if (isSamePath(path.resolve(localFilePath), this.packFile)) return;
      await replaceFile(this.packFile, (temporary) => copyFile(localFilePath, temporary));
      return;
    }
    if (!downloadUrl) {
      throw new Error('Modpack install missing both downloadUrl and localFilePath.');
    }
    run.onProgress(
      phaseProgress('downloading_modpack', 'Downloading modpack...', { filesTotal: 1 }),
    );
    const task = contentTask(downloadUrl, this.packFile, 0, {});
    task.displayName = filename;
    task.force = true;
    await downloadFiles([task], run, { scope: 'mod', phaseOf: () => 'downloading_modpack' });
  }

  /** Deletes an earlier attempt's files, except these and what has arrived of them. */
  async keepOnly(filePaths: readonly string[]): Promise<void> {
    const wanted = new Set(filePaths.flatMap((file) => [file, file + TEMP_SUFFIX]));
    for (const file of await listFilesRecursive(this.newFiles)) {
      if (!wanted.has(file)) await rm(path.join(this.newFiles, file), { force: true });
    }
  }

  /**
   * Deletes the unfinished downloads of these files: all that lies here gets into the instance. They
   * aren't looked for by listing the folder, since Windows and macOS may spell a path differently.
   */
  async removeParts(filePaths: readonly string[]): Promise<void> {
    for (const file of filePaths) {
      await removeAll(safeJoinInside(this.newFiles, file + TEMP_SUFFIX));
    }
  }

  remove(): Promise<void> {
    return removeAll(this.#folder);
  }

  removeNewFiles(): Promise<void> {
    return removeAll(this.newFiles);
  }
}
