/*
 * Turns a resolved version into one flat list of download tasks. `collectGameFiles` walks a fixed
 * table of groups, reports progress before it collects from each, and appends the tasks that the
 * group yields. Nothing is added to a download job here. The table's order is the order of the
 * result, so moving a group also moves its files in the list that is downloaded.
 */
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import {
  buildAssetIndexTask,
  buildAssetTasks,
  buildClientJarTask,
  buildClientMappingsTask,
  buildJarModTasks,
  buildLibraryTasks,
  buildLoggingConfigTask,
  buildNativeTasks,
} from '../../gamefiles/downloads/version-tasks.ts';
import type { InstallRun } from './install-job.ts';
import { phaseProgress } from './phase-progress.ts';

/**
 * A builder may yield undefined in place of a task; `collectGameFiles` drops such entries.
 */
type Tasks = (DownloadTask | undefined)[];

interface Group {
  text: string;
  collect: (version: ResolvedVersion, signal: AbortSignal) => Tasks | Promise<Tasks>;
}

const GROUPS: Group[] = [
  {
    text: 'Collecting client...',
    // A version without a client download of its own gets the tasks for its jar mods instead, not
    // both.
    collect: (version) => [
      ...(version.clientDownload ? [buildClientJarTask(version)] : buildJarModTasks(version)),
      buildClientMappingsTask(version),
    ],
  },
  {
    text: 'Collecting libraries...',
    collect: (version) => [...buildLibraryTasks(version), ...buildNativeTasks(version)],
  },
  { text: 'Collecting asset index...', collect: (version) => [buildAssetIndexTask(version)] },
  {
    text: 'Collecting assets...',
    collect: async (version, signal) => (await buildAssetTasks(version, signal)).downloads,
  },
  { text: 'Collecting logging config...', collect: (version) => [buildLoggingConfigTask(version)] },
];

/** One progress report for each group, and a last one when all files are collected. */
export const COLLECTING_REPORTS = GROUPS.length + 1;

/** The files of a version, in the order in which they are downloaded. */
export async function collectGameFiles(
  { onProgress, signal }: Pick<InstallRun, 'onProgress' | 'signal'>,
  version: ResolvedVersion,
): Promise<DownloadTask[]> {
  const report = (text: string, filesCompleted: number): void => {
    // Counts groups, not files: with five groups the total is 6, so the first report gives 1 / 6 =
    // 17 %, the fifth 83 %, and the closing one 100 %.
    const percentage = Math.round((filesCompleted / COLLECTING_REPORTS) * 100);
    const figures = { filesCompleted, filesTotal: COLLECTING_REPORTS, percentage };
    onProgress(phaseProgress('collecting_files', text, figures));
  };
  const files: DownloadTask[] = [];
  for (const [i, { text, collect }] of GROUPS.entries()) {
    report(text, i + 1);
    files.push(...(await collect(version, signal)).filter((task) => task !== undefined));
  }
  report('Collection complete', COLLECTING_REPORTS);
  return files;
}
