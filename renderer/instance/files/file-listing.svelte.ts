/*
 * Holds the state of a file browser: the open folder, its entries, and the sorted and filtered
 * table over them. `open` sets the folder and starts the list anew, while `reload` loads the same
 * folder again and keeps the filter. The loader reads `#folder` when it is called, so the folder
 * has to be set before a load starts. Creating, opening and reloading also refresh the instance's
 * installed content, without waiting for it.
 */
import type { FileEntry } from '../../../bridge/records/instance-files.ts';
import { api } from '../../base/api.ts';
import { compareNames } from '../../base/formats/texts.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import { LoadedList } from '../table/loaded-list.svelte.ts';
import { TableView } from '../table/table-view.svelte.ts';

/** Lists one folder of an instance. Paths are relative to the instance's folder, which is ''. */
export class FileListing {
  readonly #instanceId: string;
  readonly #entries: LoadedList<FileEntry>;
  #folder = $state('');

  readonly table = new TableView<FileEntry, 'name' | 'size' | 'modified'>({
    // A callback, because `#entries` is assigned in the constructor, after this field is
    // initialised.
    rows: () => this.#entries.rows,
    columns: {
      name: { compare: (a, b) => compareNames(a.name, b.name) },
      size: { compare: (a, b) => a.size - b.size },
      modified: { compare: (a, b) => compareTexts(a.modifiedAt, b.modifiedAt) },
    },
    sortedBy: 'name',
    groupOf: ({ isDirectory }) => Number(isDirectory),
    textsOf: ({ name }) => [name],
  });

  /**
   * Sums the rows on show, so a filter lowers it. Folders count as 0, whatever size their entry
   * has.
   */
  readonly totalSize: number = $derived(
    this.table.rows.reduce((sum, { isDirectory, size }) => sum + (isDirectory ? 0 : size), 0),
  );

  /**
   * The check is needed because splitting '' gives one empty segment, not none.
   */
  readonly segments: readonly string[] = $derived(this.#folder ? this.#folder.split('/') : []);

  constructor(instanceId: string) {
    this.#instanceId = instanceId;
    this.#entries = new LoadedList(
      () => api.instances.listFiles(instanceId, this.#folder),
      'Failed to load files:',
    );
    void contentStore.refreshInstance(instanceId);
  }

  get folder(): string {
    return this.#folder;
  }

  /**
   * `config/deep` gives `config`; both `config` and the top folder give ''.
   */
  get parent(): string {
    return this.segments.slice(0, -1).join('/');
  }

  get isReady(): boolean {
    return this.#entries.isReady;
  }

  get isLoading(): boolean {
    return this.#entries.isLoading;
  }

  pathOf({ name }: FileEntry): string {
    return this.#folder ? `${this.#folder}/${name}` : name;
  }

  async open(folder: string): Promise<void> {
    this.#folder = folder;
    this.table.filter = '';
    void contentStore.refreshInstance(this.#instanceId);
    await this.#entries.restart();
  }

  /** `hasChanged` refreshes the list of installed content even if that was done a moment ago. */
  async reload({ hasChanged = false }: { hasChanged?: boolean } = {}): Promise<void> {
    void contentStore.refreshInstance(this.#instanceId, { force: hasChanged });
    await this.#entries.load();
  }
}

/** Compares ISO times as texts, which sorts them by time. */
function compareTexts(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
