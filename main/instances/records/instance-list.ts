import { readdirSync } from 'node:fs';
import { DEFAULT_INSTANCE_IDS } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';
import type { IconStore } from '../../content/icons/icon-store.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { uniqueInstanceId } from './instance-ids.ts';
import type { InstanceStorage } from './instance-storage.ts';
import { readRecordFields } from './record-fields.ts';

const log = createLogger('Instances');

/**
 * The instances in memory and on disk. A change counts only once it is saved; the pages are told
 * of it afterwards. Records are never changed in place.
 */
export class InstanceList {
  readonly #storage: InstanceStorage;
  readonly #icons: IconStore;
  readonly #onOthersChanges: () => void;
  #records: readonly InstanceRecord[] = [];
  #isLoaded = false;
  /** Ids handed out for instances that aren't in the list yet. */
  readonly #handedOut = new Set<string>();
  readonly #beingEmptied = new Set<string>();

  /** `onOthersChanges` is called when the file had changes that this launcher didn't make. */
  constructor(storage: InstanceStorage, icons: IconStore, onOthersChanges = (): void => {}) {
    this.#storage = storage;
    this.#icons = icons;
    this.#onOthersChanges = onOthersChanges;
  }

  load(): void {
    const { instances, lost } = this.#storage.load();
    this.#records = instances;
    this.#isLoaded = true;
    // Saved at once, so that the other computers get them, too.
    if (lost.length > 0) this.rewrite((records) => [...records, ...lost]);
  }

  /** Takes over what another computer or a restored backup has changed. Every save does so too. */
  takeOverOthersChanges(): void {
    if (!this.#isLoaded) return;
    this.#storage.whileLocked(() => {
      const next = this.#withOthersChanges(this.#records);
      if (next !== this.#records) this.#writeIfPossible(next);
    });
  }

  /** In the library's order. */
  get records(): readonly InstanceRecord[] {
    return this.#records;
  }

  get(id: string): InstanceRecord | null {
    return this.#records.find((record) => record.id === id) ?? null;
  }

  /** Null while an instance's files are being deleted, so that nobody plays or copies it. */
  getUsable(id: string): InstanceRecord | null {
    return this.#beingEmptied.has(id) ? null : this.get(id);
  }

  /** Deletes files of an instance. Until that is done, `getUsable` returns null for it. */
  async whileUnusable(id: string, deleteFiles: () => Promise<void>): Promise<void> {
    this.#beingEmptied.add(id);
    try {
      await deleteFiles();
    } finally {
      this.#beingEmptied.delete(id);
    }
  }

  /** Reserves a free id for a new instance, until the id is released. */
  allocateId(name: unknown): string {
    const id = uniqueInstanceId(this.#takenIds(), typeof name === 'string' ? name : '');
    this.#handedOut.add(id);
    return id;
  }

  /** Reserves a released id again. Returns whether it was still free. */
  reclaimId(id: string): boolean {
    if (this.#takenIds().has(id)) return false;
    this.#handedOut.add(id);
    return true;
  }

  /** Makes an id free again, unless an instance or a folder has it by now. */
  releaseId(id: string): void {
    this.#handedOut.delete(id);
  }

  /** Also makes the instance's folder. */
  add(record: InstanceRecord): InstanceRecord {
    if (this.get(record.id)) throw new Error(`Instance already exists: ${record.id}`);
    this.#save([...this.#records, record]);
    this.announce();
    // The folder comes last: if saving fails, no folder is left behind.
    this.#storage.ensureInstanceDirectory(record.id);
    return this.get(record.id)!;
  }

  replace(record: InstanceRecord): InstanceRecord {
    this.#save(this.#records.map((each) => (each.id === record.id ? record : each)));
    this.announce();
    return this.get(record.id)!;
  }

  remove(id: string): void {
    this.#save(this.#records.filter((record) => record.id !== id));
    this.announce();
  }

  /** Corrects stored records, and moves icons in them to files. The pages are not told. */
  rewrite(change: (records: readonly InstanceRecord[]) => readonly InstanceRecord[]): void {
    const next = change(this.#records).map((record) => this.#withStoredIcon(record));
    const isSame =
      next.length === this.#records.length &&
      next.every((record, i) => record === this.#records[i]);
    if (isSame) return;
    this.#storage.whileLocked(() => this.#writeIfPossible(this.#withOthersChanges(next)));
  }

  rewriteEach(change: (record: InstanceRecord) => InstanceRecord): void {
    this.rewrite((records) => records.map(change));
  }

  announce(): void {
    broadcastToWindows('instances:state-changed', { instances: [...this.#records] });
  }

  #save(records: readonly InstanceRecord[]): void {
    this.#storage.whileLocked(() => this.#write(this.#withOthersChanges(records)));
  }

  /** If saving fails, keeps the records in memory: the library must open even on a full disk. */
  #writeIfPossible(records: readonly InstanceRecord[]): void {
    try {
      this.#write(records);
    } catch (error) {
      log.error('Failed to save the instance list that was put right:', error);
      this.#records = records;
    }
  }

  #write(records: readonly InstanceRecord[]): void {
    // An imported pack or folder may have put any value into a record.
    const next = records.map((record) => this.#withStoredIcon(readRecordFields(record)));
    this.#storage.save({ instances: next });
    this.#records = next;
  }

  #withOthersChanges(records: readonly InstanceRecord[]): readonly InstanceRecord[] {
    // A save before the list is loaded would overwrite the instances in the file.
    if (!this.#isLoaded) throw new Error('The instance list has not been loaded');
    const next = this.#storage.withOthersChanges(records);
    if (next !== records) queueMicrotask(this.#onOthersChanges);
    return next;
  }

  #withStoredIcon(record: InstanceRecord): InstanceRecord {
    if (!record.icon) return record;
    const icon = this.#icons.externalizeIcon(record.id, record.icon);
    return icon === record.icon ? record : { ...record, icon };
  }

  #takenIds(): ReadonlySet<string> {
    const ids = [
      ...this.#records.map((record) => record.id),
      ...this.#beingEmptied,
      ...this.#folderNames(),
      ...DEFAULT_INSTANCE_IDS,
      ...this.#handedOut,
    ];
    return new Set(ids.map((id) => id.toLowerCase()));
  }

  #folderNames(): string[] {
    try {
      return readdirSync(this.#storage.getInstancesDirectory());
    } catch {
      // No instance has a folder yet.
      return [];
    }
  }
}
