import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLimiter } from '../../base/limiter.ts';
import { platformForArch } from '../libraries/platform.ts';
import { resolveLibraries } from '../libraries/resolve-libraries.ts';
import { clientJarPath } from '../versions/version-folders.ts';
import { factsOf } from './file-facts.ts';
import { keptCopy, republishedFiles } from './republished-files.ts';
import type { DownloadTask } from './task.ts';
import { buildLibraryTasks, buildNativeTasks, libraryFile } from './version-tasks.ts';

/** The size is 0 where it is unknown. */
export interface NeededFile extends Pick<DownloadTask, 'path' | 'size'> {
  /** The path of a possible copy, which will do if the file isn't at `path`. */
  kept?: string | undefined;
}

const QUERIES_AT_ONCE = 64;

/**
 * Returns the files that a version can't run without. Of the assets, only the index is listed:
 * there are thousands of them.
 */
export function neededFiles(version: ResolvedVersion): NeededFile[] {
  const { libraries, gameArch, clientDownload } = version;
  // Includes libraries that can't be downloaded: the installer of a loader makes them.
  const onClasspath = resolveLibraries(libraries, platformForArch(gameArch));
  return [
    { path: clientJarPath(version.jar), size: clientDownload?.size ?? 0 },
    ...buildLibraryTasks(version),
    ...onClasspath.map(({ path }) => ({ path: libraryFile(path), size: 0 })),
    ...buildNativeTasks(version),
    ...republishedFiles(version).map((file) => ({ ...file, kept: keptCopy(file) })),
  ];
}

/** The files that are missing or have another size than expected. Their content isn't read. */
export async function missingFiles(files: readonly NeededFile[]): Promise<string[]> {
  const limit = createLimiter(QUERIES_AT_ONCE);
  const isThere = async (path: string, size: number): Promise<boolean> => {
    const facts = await limit(() => factsOf(path));
    return facts !== undefined && (size === 0 || facts.size === size);
  };
  const found = await Promise.all(
    files.map(
      async ({ path, size, kept }) =>
        (await isThere(path, size)) || (kept !== undefined && (await isThere(kept, size))),
    ),
  );
  const missing = files.filter((_, i) => !found[i]).map(({ path }) => path);
  return [...new Set(missing)];
}
