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

  /** `onOthersChanges`: the list has taken over what others wrote, of which the pages don't know yet. */
  constructor(storage: InstanceStorage, icons: IconStore, onOthersChanges = (): void => {}) {
    this.#storage = storage;
    this.#icons = icons;
    this.#onOthersChanges = onOthersChanges;
  }

  load(): void {
    this.#records = this.#storage.load().instances;
    this.#isLoaded = true;
  }

  /** Each save does this by itself. */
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

  /** For those who want to play, install or copy it: null while its files are being deleted. */
  getUsable(id: string): InstanceRecord | null {
    return this.#beingEmptied.has(id) ? null : this.get(id);
  }

  /** Deletes files of an instance that nobody may use meanwhile. */
  async whileUnusable(id: string, deleteFiles: () => Promise<void>): Promise<void> {
    this.#beingEmptied.add(id);
    try {
      await deleteFiles();
    } finally {
      this.#beingEmptied.delete(id);
    }
  }

  /** An id that nobody else gets, until it is released. */
  allocateId(name: unknown): string {
    const id = uniqueInstanceId(this.#takenIds(), typeof name === 'string' ? name : '');
    this.#handedOut.add(id);
    return id;
  }

  /** For whoever has released an id and wants it back. Returns whether it was still free. */
  reclaimId(id: string): boolean {
    if (this.#takenIds().has(id)) return false;
    this.#handedOut.add(id);
    return true;
  }

  /** From now on the id is taken only if a record or a folder bears it. */
  releaseId(id: string): void {
    this.#handedOut.delete(id);
  }

  /** Also makes the instance's folder. */
  add(record: InstanceRecord): InstanceRecord {
    if (this.get(record.id)) throw new Error(`Instance already exists: ${record.id}`);
    this.#save([...this.#records, record]);
    this.announce();
    // Only now: nobody would ever remove the folder of an instance that couldn't be saved.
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

  /** Puts right what was stored, icons inside the records too, without telling the pages. */
  rewrite(change: (records: readonly InstanceRecord[]) => readonly InstanceRecord[]): void {
    const next = change(this.#records).map((record) => this.#withStoredIcon(record));
    const isSame =
      next.length === this.#records.length &&
      next.every((record, i) => record === this.#records[i]);
    if (isSame) return;
    this.#storage.whileLocked(() => this.#writeIfPossible(this.#withOthersChanges(next)));
  }

  /** Repairs each record by itself. */
  rewriteEach(change: (record: InstanceRecord) => InstanceRecord): void {
    this.rewrite((records) => records.map(change));
  }

  announce(): void {
    broadcastToWindows('instances:state-changed', { instances: [...this.#records] });
  }

  #save(records: readonly InstanceRecord[]): void {
    this.#storage.whileLocked(() => this.#write(this.#withOthersChanges(records)));
  }

  /** What can't be saved holds for this run: a full disk must not keep the player from the library. */
  #writeIfPossible(records: readonly InstanceRecord[]): void {
    try {
      this.#write(records);
    } catch (error) {
      log.error('Failed to save the instance list that was put right:', error);
      this.#records = records;
    }
  }

  #write(records: readonly InstanceRecord[]): void {
    // A stranger's pack or folder may have given a record any value.
    const next = records.map((record) => this.#withStoredIcon(readRecordFields(record)));
    this.#storage.save({ instances: next });
    this.#records = next;
  }

  #withOthersChanges(records: readonly InstanceRecord[]): readonly InstanceRecord[] {
    // Nothing is known of what the file holds, so nothing may take its place.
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
    return new Set([
      ...this.#records.map((record) => record.id.toLowerCase()),
      ...this.#folderNames(),
      ...DEFAULT_INSTANCE_IDS,
      ...this.#handedOut,
    ]);
  }

  #folderNames(): string[] {
    try {
      return readdirSync(this.#storage.getInstancesDirectory()).map((name) => name.toLowerCase());
    } catch {
      // No instance has a folder yet.
      return [];
    }
  }
}
