import { API } from '../../bridge/api.ts';
import type { DataDirMigrationStatus } from '../../bridge/records/storage.ts';
import { serve } from './bridge.ts';
import { DATA_DIR, DEFAULT_DATA_DIR } from './paths.ts';

const status: DataDirMigrationStatus = { phase: 'idle', percent: 0 };

/** Where the data folder lies, and whether it is being moved. */
export function registerDataDirIpc(): void {
  serve(API.dataDir, { get: () => ({ current: DATA_DIR, default: DEFAULT_DATA_DIR }) });
  serve(API.migration, { getInitialStateSync: () => status });
}
