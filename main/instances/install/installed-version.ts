/*
 * Checks from the cheapest evidence to the costliest: jars first, then the asset index, then the
 * assets it lists. The first gap ends the check with false.
 */
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { missingFiles } from '../../gamefiles/downloads/missing-files.ts';
import {
  buildAssetIndexTask,
  buildAssetTasks,
  buildLibraryTasks,
  buildNativeTasks,
} from '../../gamefiles/downloads/version-tasks.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';

/** A quick look at names and sizes: whether all files of a version are there. */
export async function isVersionInstalled(
  version: ResolvedVersion,
  signal?: AbortSignal,
): Promise<boolean> {
  const client = { path: clientJarPath(version.jar), size: version.clientDownload?.size ?? 0 };
  const jars = [client, ...buildLibraryTasks(version), ...buildNativeTasks(version)];
  if ((await missingFiles(jars)).length > 0) return false;
  // Returning here keeps `buildAssetTasks` from running while the index itself still has to be
  // downloaded.
  if (await buildAssetIndexTask(version).shouldDownload()) return false;
  const { downloads } = await buildAssetTasks(version, signal);
  return (await missingFiles(downloads)).length === 0;
}
