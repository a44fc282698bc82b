import { API } from '../../bridge/api.ts';
import type { DataDirMigrationStatus } from '../../bridge/records/storage.ts';
import { serve } from './bridge.ts';
import { DATA_DIR, DEFAULT_DATA_DIR } from './paths.ts';

const status: DataDirMigrationStatus = { phase: 'idle', percent: 0 };

const ready = Promise.withResolvers<void>();

/** What the start has to do with the data folder, before anybody reads what lies there. */
export function runDataDirStartup(): void {
  ready.resolve();
}

/** Resolves when that is done, however it ended. */
export function waitForDataDirReady(): Promise<void> {
  return ready.promise;
}

/** Where the data folder lies, and whether it is being moved. */
export function registerDataDirRequests(): void {
  serve(API.dataDir, { get: () => ({ current: DATA_DIR, default: DEFAULT_DATA_DIR }) });
  serve(API.migration, { getInitialStateSync: () => status });
}
