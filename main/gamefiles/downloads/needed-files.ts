import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLimiter } from '../../base/limiter.ts';
import { platformForArch } from '../libraries/platform.ts';
import { resolveLibraries } from '../libraries/resolve-libraries.ts';
import { clientJarPath } from '../versions/version-folders.ts';
import { factsOf } from './file-facts.ts';
import type { DownloadTask } from './task.ts';
import {
  buildAssetIndexTask,
  buildLibraryTasks,
  buildLoggingConfigTask,
  buildNativeTasks,
  libraryFile,
} from './version-tasks.ts';

/** The size is 0 where it is unknown. */
export type NeededFile = Pick<DownloadTask, 'path' | 'size'>;

const QUERIES_AT_ONCE = 64;

/**
 * All that a version can't run without. An installation has to bring it, and a launch asks for it.
 * The index stands for the assets, of which there are thousands.
 */
export function neededFiles(version: ResolvedVersion): NeededFile[] {
  const { libraries, gameArch, clientDownload } = version;
  // Also libraries that can't be downloaded: the installer of a loader makes them.
  const onClasspath = resolveLibraries(libraries, platformForArch(gameArch));
  const loggingConfig = buildLoggingConfigTask(version);
  return [
    { path: clientJarPath(version.jar), size: clientDownload?.size ?? 0 },
    ...buildLibraryTasks(version),
    ...onClasspath.map(({ path }) => ({ path: libraryFile(path), size: 0 })),
    ...buildNativeTasks(version),
    buildAssetIndexTask(version),
    ...(loggingConfig ? [loggingConfig] : []),
  ];
}

/** The files that are missing or have another size than expected. Their content isn't read. */
export async function missingFiles(files: readonly NeededFile[]): Promise<string[]> {
  const limit = createLimiter(QUERIES_AT_ONCE);
  const found = await Promise.all(files.map(({ path }) => limit(() => factsOf(path))));
  const isThere = (size: number, facts: (typeof found)[number]): boolean =>
    facts !== undefined && (size === 0 || facts.size === size);
  const missing = files.filter(({ size }, i) => !isThere(size, found[i])).map(({ path }) => path);
  return [...new Set(missing)];
}
