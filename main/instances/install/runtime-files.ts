import { existsSync } from 'node:fs';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../core/log.ts';
import { getInstanceManager } from '../../core/registry.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { canonicalRuntimeComponent } from '../../gamefiles/java/components.ts';
import { buildJavaRuntimeTasks } from '../../gamefiles/java/file-manifest.ts';
import { getJavaRuntimeManager } from '../../gamefiles/java/runtime-manager.ts';
import { customJavaPath } from '../records/custom-java.ts';
import { COLLECTING_REPORTS } from './game-files.ts';
import type { InstallRun } from './install-job.ts';
import { phaseProgress } from './phase-progress.ts';

const log = createLogger('Install/Game');

/** The Java runtime that an instance lacks. */
export interface NeededRuntime {
  /** To be downloaded with the game's own. */
  files: DownloadTask[];
  /** What is left to do once they are there. */
  finish: () => Promise<void>;
}

const NOTHING: NeededRuntime = { files: [], finish: async () => {} };

export async function findNeededRuntime(
  { instanceId, onProgress }: InstallRun,
  { javaVersion }: ResolvedVersion,
): Promise<NeededRuntime> {
  const figures = { filesTotal: COLLECTING_REPORTS };
  onProgress(phaseProgress('collecting_files', 'Checking Java...', figures));
  const record = getInstanceManager().getInstance(instanceId);
  const customPath = record && customJavaPath(record);
  if (customPath) {
    if (!existsSync(customPath)) {
      throw new Error(
        `Custom Java executable not found at "${customPath}". Please verify the path in instance settings.`,
      );
    }
    log.info(`Instance uses a custom Java path, skipping the managed runtime: ${customPath}`);
    return NOTHING;
  }

  const java = getJavaRuntimeManager();
  const component = canonicalRuntimeComponent(javaVersion.component);
  if (java.isInstalled(component)) return NOTHING;
  const source = await java.getInstallSource(component);
  if (source === 'disco') return { files: [], finish: () => installRuntime(component) };
  if (!source) {
    // Nobody offers it: this ends with the reason before anything else is downloaded.
    await installRuntime(component);
    return NOTHING;
  }
  const manifest = await java.getManifest(component);
  if (!manifest) throw new Error(`Failed to get Java manifest for ${component}`);
  return {
    files: buildJavaRuntimeTasks(manifest, java.getComponentDirectory(component)),
    async finish() {
      // Later checks of the runtime need it, and make it up when it is missing.
      if (!(await java.ensureManifest(component))) log.warn('Java manifest backfill failed');
    },
  };
}

async function installRuntime(component: string): Promise<void> {
  const result = await getJavaRuntimeManager().downloadComponent(component);
  if (result.success) return;
  throw new Error(result.error || `Failed to install Java runtime ${component}`);
}
