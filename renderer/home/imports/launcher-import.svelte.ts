/*
 * Drives the import dialog as a small state machine: a source leads to its default folder, the
 * folder to a list of items, and the selected items either straight to the import or first through
 * an analysis of shared folders. Derived values narrow the items down step by step, from those
 * selected to those left after a choice within each group. Loading and analysing each take a
 * request number, and an answer is dropped if a newer request or a step back has happened since.
 * Failures end in one error step with a heading and details.
 */
import { errorMessage } from '../../../bridge/error-message.ts';
import type {
  ImportItem,
  ImportSelection,
  ImportSourceId,
  SharedGameDirAnalysis,
} from '../../../bridge/records/launcher-import.ts';
import { uniqueInstanceName } from '../../../bridge/unique-instance-name.ts';
import { api } from '../../base/api.ts';
import { instancesStore } from '../../library/instances/instances-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import {
  analyzeSharing,
  groupImportItems,
  listImportItems,
  type ImportGroup,
} from './import-items.ts';
import { ImportRun } from './import-run.svelte.ts';
import { IMPORT_SOURCE_DESCRIPTORS, type ImportSourceDescriptor } from './import-sources.ts';
import { launcherImportStore } from './launcher-import-store.svelte.ts';

/**
 * The usual path is select, loading, list, importing. Analyzing and merge come between list and
 * importing only if `hasMergeStep` is true. A full success closes the dialog without a step of its
 * own.
 */
export type ImportStep =
  'select' | 'loading' | 'list' | 'analyzing' | 'merge' | 'importing' | 'error';

/** The state of the import dialog, from the choice of a launcher to the new instances. */
export class LauncherImport {
  #step = $state<ImportStep>('select');
  #sourceId = $state<ImportSourceId>();
  #folder = $state('');
  #items = $state.raw<ImportItem[]>([]);
  /**
   * May hold ids of items that can't be imported, since `#read` and `toggleAll` put in every id.
   * `#wanted` filters them out, so count and import from there.
   */
  #selected = $state.raw<ReadonlySet<string>>(new Set());
  /**
   * Names for the new instances by item id, worked out once in `#read` and used in `#import`. Not
   * reactive.
   */
  #names = new Map<string, string>();
  #analysis = $state.raw<SharedGameDirAnalysis>();
  #choices = $state.raw<Readonly<Record<string, string>>>({});
  #error = $state.raw({ heading: '', details: '' });
  /** The number of the last request: answers to older ones are dropped. */
  #asked = 0;

  readonly run = new ImportRun();
  /** Whether profiles that share a folder each become an instance. */
  separate = $state(false);

  readonly #wanted = $derived(
    this.#items.filter(({ id, importable }) => importable && this.#selected.has(id)),
  );
  readonly grouping = $derived(groupImportItems(this.#wanted));
  /** The profiles to import: of those that share a folder, only one unless `separate` is true. */
  readonly #merged = $derived([
    ...this.grouping.groups.flatMap((group) =>
      this.separate ? group.members : group.members.filter(({ id }) => id === this.choiceOf(group)),
    ),
    ...this.grouping.singles,
  ]);
  /**
   * An item without a size in the analysis counts as 0 bytes.
   */
  readonly mergeSize = $derived(
    this.#merged.reduce((sum, { id }) => sum + (this.#analysis?.perItemBytes[id] ?? 0), 0),
  );
  readonly fits = $derived(!this.#analysis || this.mergeSize <= this.#analysis.freeBytes);

  constructor(preset: ImportSourceId | null) {
    // `hasOwn` turns away a preset that isn't a key of the table itself, including inherited names
    // such as "toString". The dialog then starts with the choice of a launcher.
    if (preset && Object.hasOwn(IMPORT_SOURCE_DESCRIPTORS, preset)) void this.choose(preset);
  }

  get step(): ImportStep {
    return this.#step;
  }

  get source(): ImportSourceDescriptor | undefined {
    return this.#sourceId && IMPORT_SOURCE_DESCRIPTORS[this.#sourceId];
  }

  get folder(): string {
    return this.#folder;
  }

  get items(): readonly ImportItem[] {
    return this.#items;
  }

  get analysis(): SharedGameDirAnalysis | undefined {
    return this.#analysis;
  }

  get error(): { heading: string; details: string } {
    return this.#error;
  }

  get importableCount(): number {
    return this.#items.filter(({ importable }) => importable).length;
  }

  get selectedCount(): number {
    return this.#wanted.length;
  }

  /** Whether the player must decide about profiles that share a folder. */
  get hasMergeStep(): boolean {
    return Boolean(this.source?.mergeFlow) && this.grouping.groups.length > 0;
  }

  get canGoOn(): boolean {
    if (this.#step === 'list') return this.selectedCount > 0;
    // Every other step gives false, so a second `goOn` during the analysis or the import does
    // nothing.
    return this.#step === 'merge' && this.#merged.length > 0 && this.fits;
  }

  isSelected(id: string): boolean {
    return this.#selected.has(id);
  }

  toggle(id: string): void {
    const selected = new Set(this.#selected);
    if (!selected.delete(id)) selected.add(id);
    // A raw state reacts only to assignment, so the set is copied and replaced rather than changed
    // in place.
    this.#selected = selected;
  }

  toggleAll(): void {
    // Compares importable items only. With three items of which two can be imported and both are
    // selected, 2 equals 2 and the selection is cleared; with one selected, everything is
    // selected.
    const isAll = this.selectedCount === this.importableCount;
    this.#selected = new Set(isAll ? [] : this.#items.map(({ id }) => id));
  }

  /**
   * Falls back to the group's first member if nothing was chosen, or if the chosen one has since
   * left the group, so the result is always a current member.
   */
  choiceOf({ key, members }: ImportGroup): string {
    const chosen = this.#choices[key];
    return members.some(({ id }) => id === chosen) ? chosen! : members[0]!.id;
  }

  chooseMember({ key }: ImportGroup, id: string): void {
    this.#choices = { ...this.#choices, [key]: id };
  }

  async choose(sourceId: ImportSourceId): Promise<void> {
    const isCurrent = this.#ask();
    this.#sourceId = sourceId;
    this.#step = 'loading';
    this.#items = [];
    const folder = await api.instances.launcherImport.getDefaultPath(sourceId).catch(() => null);
    if (!isCurrent()) return;
    if (folder) await this.#read(folder);
    else this.#fail(this.source!.noDefault());
  }

  async pickFolder(): Promise<void> {
    // Remembers the number without taking a new one: if the player cancels the directory dialog, a
    // request under way stays valid. If another request began meanwhile, the picked folder is
    // ignored.
    const asked = this.#asked;
    const folder = await api.dialog.openDirectory({ title: this.source!.title() });
    if (folder && asked === this.#asked) await this.#read(folder);
  }

  back(): void {
    // Makes answers still under way outdated, so that they can't move the dialog on after the
    // player has left the step.
    this.#ask();
    if (this.#step === 'merge') {
      this.#step = 'list';
      return;
    }
    this.#step = 'select';
    this.#sourceId = undefined;
    this.separate = false;
  }

  close(): void {
    // An import under way keeps the dialog open, so that its failures can still be shown.
    if (this.#step === 'importing') return;
    this.#ask();
    launcherImportStore.close();
  }

  async goOn(): Promise<void> {
    if (!this.canGoOn) return;
    if (this.#step === 'list' && this.hasMergeStep) await this.#analyze();
    else await this.#import(this.#step === 'merge' ? this.#merged : this.#wanted);
  }

  async #read(folder: string): Promise<void> {
    const isCurrent = this.#ask();
    const source = this.source!;
    this.#step = 'loading';
    this.#folder = folder;
    try {
      const { items, error } = await listImportItems(this.#sourceId!, folder);
      if (!isCurrent()) return;
      if (error) return this.#fail(error);
      if (items.length === 0) return this.#fail(source.empty());
      this.#items = items;
      // Everything starts out selected.
      this.#selected = new Set(items.map(({ id }) => id));
      this.#names = freeNames(items);
      this.#step = 'list';
    } catch (error) {
      if (isCurrent()) this.#fail(source.error(), errorMessage(error));
    }
  }

  async #analyze(): Promise<void> {
    const isCurrent = this.#ask();
    this.#step = 'analyzing';
    try {
      const analysis = await analyzeSharing(this.#folder, this.#wanted);
      if (!isCurrent()) return;
      this.#analysis = analysis;
      // Choices from an earlier analysis are forgotten, so each group starts again with its first
      // member.
      this.#choices = {};
      this.#step = 'merge';
    } catch (error) {
      if (isCurrent()) this.#fail(this.source!.error(), errorMessage(error));
    }
  }

  async #import(items: readonly ImportItem[]): Promise<void> {
    const source = this.source!;
    const selections = items.map(({ id, name }): ImportSelection => ({
      id,
      name: this.#names.get(id) ?? name,
    }));
    this.#step = 'importing';
    try {
      const outcome = await this.run.start(this.#sourceId!, this.#folder, selections);
      const { imported, failures } = outcome;
      // Closes through the store, because this class's own `close` does nothing while the step is
      // still "importing".
      if (failures.length === 0) return launcherImportStore.close();
      // After a partial failure, the details also name the instances that did arrive, below the
      // failures.
      const came =
        imported.length > 0 ? [m.import_common_came({ names: imported.join(', ') })] : [];
      this.#fail(source.someFailed(), [...failures, ...came].join('\n'));
    } catch (error) {
      this.#fail(source.error(), errorMessage(error));
    }
  }

  #fail(heading: string, details = ''): void {
    this.#error = { heading, details };
    this.#step = 'error';
  }

  /** Begins a new request. Returns a function that tells whether this request is still the last. */
  #ask(): () => boolean {
    const asked = ++this.#asked;
    return () => asked === this.#asked;
  }
}

/** Returns a free name for each new instance, by item id. */
function freeNames(items: readonly ImportItem[]): Map<string, string> {
  // Starts with the names of existing instances and grows with each name given, so two items with
  // the same name in one import don't get the same one. A blank name becomes "Instance" before it
  // is made unique.
  const taken = instancesStore.instances.map(({ name }) => ({ name }));
  const names = new Map<string, string>();
  for (const { id, name: own } of items.filter(({ importable }) => importable)) {
    const name = uniqueInstanceName(own.trim() || 'Instance', taken);
    taken.push({ name });
    names.set(id, name);
  }
  return names;
}
