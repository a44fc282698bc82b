import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { missingFiles, neededFiles } from './needed-files.ts';
import { buildAssetIndexTask, buildAssetTasks } from './version-tasks.ts';

/** A quick look at names and sizes: whether all files of a version are there, its assets too. */
export async function isVersionInstalled(
  version: ResolvedVersion,
  signal?: AbortSignal,
): Promise<boolean> {
  if ((await missingFiles(neededFiles(version))).length > 0) return false;
  if (await buildAssetIndexTask(version).shouldDownload()) return false;
  const { downloads } = await buildAssetTasks(version, signal);
  return (await missingFiles(downloads)).length === 0;
}
