/*
 * Puts a loader's installer into the installers folder and returns its path, with a download only
 * where the task asks for one. A checksum kept beside the jar, or else the published one, decides
 * which kind of task is made. After the download or the check, the checksum that the task holds is
 * kept for the next call.
 */
import { readFile, stat } from 'node:fs/promises';
import { formatBytes } from '../../../bridge/format-bytes.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { INSTALLERS_DIR } from '../../core/paths.ts';
import { publishedSha1, UncheckedLibraryTask } from '../../gamefiles/downloads/task-kinds.ts';
import { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { downloadFiles } from '../install/download-files.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import type { LoaderInstallerInfo } from '../records/loader-version.ts';

const log = createLogger('Install/Loader');

/**
 * Returns the path of a build's installer: a kept copy if its checksum is right, else a new one.
 * The checksum is kept too, so the check works offline. Only a repair fetches the checksum again.
 */
export async function fetchInstaller(
  run: InstallRun,
  { gameType, rawLoaderVersion: raw, installerUrl }: LoaderInstallerInfo,
): Promise<string> {
  const { force, signal, onProgress } = run;
  const file = safeJoinInside(INSTALLERS_DIR, gameType, `${raw}.jar`);
  const checksumFile = `${file}.sha1`;
  // A checksum file that is missing or can't be read gives undefined, and an empty one is falsy as
  // well: either way the published checksum is asked for.
  const kept = await readFile(checksumFile, 'utf8').catch(() => undefined);
  const isAsked = force || !kept;
  if (isAsked) onProgress(phaseProgress('downloading_installer', 'Downloading installer...'));
  // In a repair, the published checksum wins, and the kept one is used if none is found. Without a
  // repair, a kept checksum makes the request needless.
  const sha1 = (isAsked && (await publishedSha1(installerUrl, signal))) || kept;
  const task = sha1
    ? new DownloadTask(installerUrl, file, 0, 'library', sha1)
    : new UncheckedLibraryTask(installerUrl, file);
  task.displayName = 'installer.jar';
  task.isSuspect = force;
  // A repair forces the download only if the task can't verify the file; otherwise
  // `shouldDownload` decides.
  task.force = force && !task.verifiable;
  if (await task.shouldDownload()) {
    log.info(`Downloading ${gameType} installer ${raw}`);
    await downloadFiles([task], run, { scope: 'game', phaseOf: () => 'downloading_installer' });
    const { size } = await stat(file);
    log.info(`${gameType} installer ${raw} downloaded (${formatBytes(size)})`);
  } else {
    log.info(`${gameType} installer ${raw} cached (present)`);
    onProgress(phaseProgress('downloading_installer', 'Installer cached', { percentage: 100 }));
  }
  const { expectedHash } = task;
  // Comes last, so that a failed download, or a `stat` that finds no file, leaves the kept
  // checksum as it was.
  if (expectedHash && expectedHash !== kept) writeTextAtomic(checksumFile, expectedHash);
  return file;
}
