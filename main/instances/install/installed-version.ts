import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLimiter } from '../../core/limiter.ts';
import { factsOf } from '../../gamefiles/downloads/file-facts.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import {
  buildAssetIndexTask,
  buildAssetTasks,
  buildLibraryTasks,
  buildNativeTasks,
} from '../../gamefiles/downloads/version-tasks.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';

const QUERIES_AT_ONCE = 64;

/** A quick look at names and sizes: whether all files of a version are there. */
export async function isVersionInstalled(version: ResolvedVersion): Promise<boolean> {
  const client = { path: clientJarPath(version.jar), size: version.clientDownload?.size ?? 0 };
  if (!(await areThere([client, ...buildLibraryTasks(version), ...buildNativeTasks(version)]))) {
    return false;
  }
  if (await buildAssetIndexTask(version).shouldDownload()) return false;
  const { downloads } = await buildAssetTasks(version);
  return areThere(downloads);
}

async function areThere(files: Pick<DownloadTask, 'path' | 'size'>[]): Promise<boolean> {
  const limit = createLimiter(QUERIES_AT_ONCE);
  const found = await Promise.all(
    files.map(({ path, size }) =>
      limit(async () => {
        const facts = await factsOf(path);
        return facts !== undefined && (size === 0 || facts.size === size);
      }),
    ),
  );
  return found.every(Boolean);
}
