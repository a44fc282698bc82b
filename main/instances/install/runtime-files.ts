import { existsSync } from 'node:fs';
import { createLogger } from '../../core/log.ts';
import { getInstanceManager } from '../../core/registry.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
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

export async function findNeededRuntime({
  instanceId,
  onProgress,
}: InstallRun): Promise<NeededRuntime> {
  const figures = { filesTotal: COLLECTING_REPORTS };
  onProgress(phaseProgress('collecting_files', 'Checking Java...', figures));
  const record = getInstanceManager().getInstance(instanceId);
  const customPath = record && customJavaPath(record);
  if (!customPath) return NOTHING;
  if (!existsSync(customPath)) {
    throw new Error(
      `Custom Java executable not found at "${customPath}". Please verify the path in instance settings.`,
    );
  }
  log.info(`Instance uses a custom Java path, skipping the managed runtime: ${customPath}`);
  return NOTHING;
}
