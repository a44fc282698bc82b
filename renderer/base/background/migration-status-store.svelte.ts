import type { DataDirMigrationStatus } from '../../../bridge/records/storage.ts';
import { api } from '../api.ts';

/** Whether the data folder is ready: the back end may still be moving it. */
export class MigrationStatusStore {
  /** Each status is a new object, so the error screen notices when the same failure comes again. */
  #status = $state.raw(initialStatus());

  /** Listens from the start: the move may end while the page is still loading. */
  constructor() {
    api.migration.onStatus((status) => (this.#status = status));
  }

  get status(): DataDirMigrationStatus {
    return this.#status;
  }

  get isComplete(): boolean {
    return this.#status.phase !== 'running' && this.#status.phase !== 'error';
  }

  get hasError(): boolean {
    return this.#status.phase === 'error';
  }
}

function initialStatus(): DataDirMigrationStatus {
  try {
    return api.migration.getInitialStateSync();
  } catch (error) {
    console.warn('The state of the data folder is unknown:', error);
    return { phase: 'idle', percent: 0 };
  }
}

export const migrationStatusStore = new MigrationStatusStore();
