import { existsSync } from 'node:fs';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { unlessAborted } from '../../base/abort.ts';
import { createLogger } from '../../base/log.ts';
import { RUNTIME_DIR } from '../../core/paths.ts';
import { DownloadIncompleteError } from '../../gamefiles/downloads/failures.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { findGameRuntime } from '../../gamefiles/java/game-runtime.ts';
import { assertJavaStartsIn } from '../../gamefiles/java/java-command.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { customJavaFor } from '../records/custom-java.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { COLLECTING_REPORTS } from './game-files.ts';
import type { InstallRun } from './install-job.ts';
import { phaseProgress } from './phase-progress.ts';

const log = createLogger('Install/Game');

/** Calls `download` to fetch the game's files, and installs the Java runtime if it is missing. */
type DownloadWithRuntime = (
  download: (runtimeFiles: DownloadTask[]) => Promise<void>,
) => Promise<void>;

const WITHOUT_RUNTIME: DownloadWithRuntime = (download) => download([]);

/** Fails before the game is downloaded if its Java can't be had, or couldn't start. */
export async function findNeededRuntime(
  { instanceId, signal, onProgress }: InstallRun,
  version: ResolvedVersion,
): Promise<DownloadWithRuntime> {
  const figures = { filesTotal: COLLECTING_REPORTS };
  onProgress(phaseProgress('collecting_files', 'Checking Java...', figures));
  const record = getInstanceManager().getInstance(instanceId);
  const customPath = record && customJavaFor(record, version);
  if (customPath) {
    if (!existsSync(customPath)) {
      throw new Error(
        `Custom Java executable not found at "${customPath}". Please verify the path in instance settings.`,
      );
    }
    log.info(`Instance uses a custom Java path, skipping the managed runtime: ${customPath}`);
    return WITHOUT_RUNTIME;
  }

  await assertJavaStartsIn(RUNTIME_DIR);
  const java = getJavaRuntimeManager();
  const finding = findGameRuntime(version, java, { chosen: record?.javaComponent });
  const { wanted: component, present } = await unlessAborted(finding, signal);
  if (present === component) return WITHOUT_RUNTIME;
  if (present) {
    return async (download) => {
      await download([]);
      // A failure is ignored: the game can also use the runtime that is already installed.
      await unlessAborted(java.downloadComponent(component), signal);
    };
  }
  switch (await unlessAborted(java.getInstallSource(component), signal)) {
    case 'mojang': {
      const manifest = await unlessAborted(java.fetchManifest(component), signal);
      return (download) => java.installWith(component, manifest, download);
    }
    case 'disco':
      return async (download) => {
        await download([]);
        await installRuntime(component, signal);
      };
    case null:
      throw java.whyNotAvailable(component);
  }
}

/** Fails if the launcher's Java couldn't start, unless the instance has a Java of its own. */
export async function assertJavaStarts(
  { instanceId }: Pick<InstallRun, 'instanceId'>,
  version: ResolvedVersion,
): Promise<void> {
  const record = getInstanceManager().getInstance(instanceId);
  if (!record || !customJavaFor(record, version)) await assertJavaStartsIn(RUNTIME_DIR);
}

/** The download goes on when the job is cancelled: other instances may use the runtime. */
async function installRuntime(component: string, signal: AbortSignal): Promise<void> {
  const install = getJavaRuntimeManager().downloadComponent(component);
  const result = await unlessAborted(install, signal);
  if (result.success) return;
  if (result.failure) throw new DownloadIncompleteError(result.failure);
  throw new Error(result.error || `Failed to install Java runtime ${component}`);
}
