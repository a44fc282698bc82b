/*
 * Wraps an installation and looks for lost files twice: in the failures of a download that broke
 * off, and on the disk after an install that succeeded. Both ways end in the same `InstallError`,
 * which can't be retried and lists the base names of the files.
 */
import path from 'node:path';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { DownloadIncompleteError, isGone } from '../../gamefiles/downloads/failures.ts';
import { InstallError } from '../../gamefiles/downloads/install-failure.ts';
import { missingFiles } from '../../gamefiles/downloads/needed-files.ts';
import { libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { platformForArch } from '../../gamefiles/libraries/platform.ts';
import { resolveLibraries, resolveNatives } from '../../gamefiles/libraries/resolve-libraries.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';

/**
 * Runs `install`. A client that the player has imported may need files that no server has. If such
 * files are missing, this fails with an error that names them.
 */
export async function namingLostFiles(
  version: ResolvedVersion,
  install: () => Promise<void>,
): Promise<void> {
  const { libraries, gameArch, jar, clientDownload, jarMods } = version;
  const platform = platformForArch(gameArch);
  const filesOf = (found: { path: string }[]) => found.map((file) => libraryFile(file.path));
  try {
    await install();
  } catch (error) {
    const failed = error instanceof DownloadIncompleteError ? error.failure.files : [];
    const all = [...resolveLibraries(libraries, platform), ...resolveNatives(libraries, platform)];
    const brought = new Set(filesOf(all.filter(({ isBrought }) => isBrought)));
    // One failure of another kind, such as a library that wasn't brought along, is enough to pass
    // on the original error. An error that isn't a `DownloadIncompleteError` leaves `failed`
    // empty, and `every` is true for an empty list, hence the check of the length below.
    const isLost = failed.every((file) => isGone(file) && brought.has(file.path));
    throw failed.length > 0 && isLost ? lostFiles(failed.map((file) => file.path)) : error;
  }
  const offered = new Set(
    resolveLibraries(libraries, platform, { skipNonDownloadable: true }).map((file) => file.path),
  );
  // What the full list has and the downloadable one lacks can't have been fetched by `install`, so
  // it must already be on the disk.
  const unserved = resolveLibraries(libraries, platform).filter(({ path }) => !offered.has(path));
  // The client's jar counts as the player's own only if neither a download nor a merge of jar mods
  // provides it.
  const ownJar = clientDownload || jarMods ? [] : [clientJarPath(jar)];
  const own = [...ownJar, ...filesOf(unserved)];
  const lost = await missingFiles(own.map((file) => ({ path: file, size: 0 })));
  if (lost.length > 0) throw lostFiles(lost);
}

function lostFiles(files: string[]): InstallError {
  const detail = files.map((file) => path.basename(file)).join(', ');
  const failure = { reason: 'lost_version_files', retryable: false, detail } as const;
  return new InstallError(`No server has these files of the client: ${detail}`, failure);
}
