import { BackEndError } from '../../../bridge/client.ts';
import type {
  ImportPhase,
  ImportProgress,
  ImportSelection,
  ImportSourceId,
} from '../../../bridge/records/launcher-import.ts';
import { api } from '../../base/api.ts';
import { fileFailureText } from '../../base/file-failure-text.ts';
import { downloadsStore } from '../../library/downloads/downloads-store.svelte.ts';
import { importReasonText } from './import-reason-text.ts';
import { launcherImportStore } from './launcher-import-store.svelte.ts';

/** The share of an item's import that is done when each phase begins. */
const PHASE_WEIGHTS: Record<ImportPhase, number> = {
  version: 0.15,
  gamedata: 0.55,
  finalizing: 0.9,
};

export interface ImportOutcome {
  /** The names of the selections that were imported. */
  imported: string[];
  importedIds: ReadonlySet<string>;
  /** One line of text for each selection that failed. */
  failures: string[];
}

/** Runs an import, and tells the screen how far it is. */
export class ImportRun {
  #isRunning = $state(false);
  #progress = $state.raw<ImportProgress>();

  get isRunning(): boolean {
    return this.#isRunning;
  }

  /** Undefined until the first step is reported. */
  get progress(): ImportProgress | undefined {
    return this.#progress;
  }

  get percentage(): number {
    return this.#progress ? importPercentage(this.#progress) : 0;
  }

  /** Throws only if the whole import fails. If single profiles fail, the outcome lists them. */
  async start(
    source: ImportSourceId,
    folder: string,
    selections: ImportSelection[],
  ): Promise<ImportOutcome> {
    this.#isRunning = true;
    const { launcherImport } = api.instances;
    const unsubscribe = launcherImport.onProgress((progress) => (this.#progress = progress));
    try {
      const results = await launcherImport.run(source, folder, selections);
      const names = new Map(selections.map(({ id, name }) => [id, name]));
      const imported: string[] = [];
      const failures: string[] = [];
      for (const result of results) {
        const name = names.get(result.id);
        if (result.success) {
          void downloadsStore.nameStartedDownload(result.instanceId, name || 'Instance');
          imported.push(name || result.id);
        } else {
          const { error, code } = result;
          const reason =
            code === 'unreadable'
              ? importReasonText(code)
              : fileFailureText(new BackEndError(error || 'Unknown error', code));
          failures.push(`${name || result.id}: ${reason}`);
        }
      }
      launcherImportStore.reportImported(imported.length);
      const successful = results.filter(({ success }) => success);
      return { imported, importedIds: new Set(successful.map(({ id }) => id)), failures };
    } finally {
      unsubscribe();
      this.#progress = undefined;
      this.#isRunning = false;
    }
  }
}

export function importPercentage({
  current,
  total,
  phase,
}: Pick<ImportProgress, 'current' | 'total' | 'phase'>): number {
  if (total === 0) return 0;
  return Math.min(100, Math.round(((current - 1 + PHASE_WEIGHTS[phase]) / total) * 100));
}
