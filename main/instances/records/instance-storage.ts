import { existsSync, lstatSync, mkdirSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { errorCode } from '../../base/errors.ts';
import {
  backupPath,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { keepDamaged } from '../../base/files/keep-damaged.ts';
import { withLockFile } from '../../base/files/lock-file.ts';
import { addWhenComplete, removeIfPossible } from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { getDataDirStartup } from '../../core/data-dir/startup.ts';
import { DEFAULT_JAVA_VERSION } from '../../gamefiles/versions/version-resolver.ts';
import { isInstanceId } from './instance-ids.ts';
import { LastSave } from './last-save.ts';
import { takeOverChanges } from './others-changes.ts';
import { readRecordFields } from './record-fields.ts';

const log = createLogger('Instances/Storage');

export interface InstancesFile {
  /** In the library's order. */
  instances: InstanceRecord[];
}

interface StoredFile {
  /** Missing in the files of earlier launchers. Such files count as format 1. */
  format?: unknown;
  /** Written by `LastSave`. Missing in the files of earlier launchers. */
  saves?: unknown;
  instances: unknown[];
}

const FORMAT = 2;

export interface FilledInstance<T, R> {
  fill: (folder: string) => Promise<T>;
  register: (directory: string, filled: T) => R;
}

/** The file with the list of instances, and where each of them has its folder. */
export class InstanceStorage {
  readonly #file: string;
  readonly #instancesDir: string;
  readonly #manifestsDir: string;
  readonly #lastSave: LastSave;
  /** The file holds something that could not be read, and that a save would destroy. */
  #holdsUnread = false;
  /** What the file held when it was last read or written here. */
  #known: readonly InstanceRecord[] = [];
  #format = FORMAT;
  /** The file's `saves`, read anew before each save. Undefined if the file couldn't be read. */
  #saves: unknown;
  readonly #waking = singleFlight<boolean>();

  constructor(options: {
    file: string;
    instancesDir: string;
    manifestsDir: string;
    lastSaveFile: string;
  }) {
    this.#file = options.file;
    this.#instancesDir = options.instancesDir;
    this.#manifestsDir = options.manifestsDir;
    this.#lastSave = new LastSave(options.lastSaveFile, options.file);
  }

  /**
   * A list that can't be read counts as empty. `lost` are instances that this computer has saved, but
   * that aren't in the list, since a cloud has kept another computer's.
   */
  load(): InstancesFile & { lost: InstanceRecord[] } {
    const read = readJsonWithBackup(this.#file, isInstancesFile);
    if (!read) {
      this.#holdsUnread = [this.#file, backupPath(this.#file)].some((file) => existsSync(file));
      if (existsSync(this.#file)) {
        log.error('instances.json was unreadable and no usable backup existed');
      }
      return { instances: [], lost: [] };
    }
    if (read.source === 'backup') {
      log.warn(`instances.json was ${read.liveState}; restored from .bak backup`);
    }
    const instances = this.#readRecords(read.data);
    this.#known = instances;
    return { instances, lost: this.#findLost(read.data) };
  }

  /** Keeps other launchers from saving while `task` reads the file and saves it. */
  whileLocked(task: () => void): void {
    withLockFile(this.#file, task);
  }

  /**
   * Returns the records with others' changes from the file: those of a second computer that shares
   * the data folder, or of a restored backup. Without any, returns `records` itself.
   */
  withOthersChanges(records: readonly InstanceRecord[]): readonly InstanceRecord[] {
    const read = readJsonWithBackup(this.#file, isInstancesFile);
    // The backup is older than what is known already.
    const file = read?.source === 'live' ? read.data : undefined;
    this.#saves = file?.saves;
    if (!file) return records;
    const states = { known: this.#known, ours: records, theirs: this.#readRecords(file) };
    return takeOverChanges(states, (id) => this.#hasFolder(id));
  }

  /**
   * Resolves when the file's drive answers, if ever, and tells whether it has the file. Asks only
   * once at a time: a few reads that hang would hold up all others.
   */
  wake(): Promise<boolean> {
    return this.#waking(() =>
      readFile(this.#file).then(
        () => true,
        () => false,
      ),
    );
  }

  save(file: InstancesFile): void {
    getDataDirStartup().assertNotLost();
    if (this.#holdsUnread) this.#keepDamaged();
    const list = { format: this.#format, ...file };
    const saves = this.#lastSave.write(list, this.#saves);
    writeJsonWithBackup(this.#file, { ...list, saves });
    this.#known = file.instances;
  }

  getInstancesDirectory(): string {
    return this.#instancesDir;
  }

  /** The folder need not exist. Fails for an id that is not one plain name. */
  getInstanceDirectory(id: string): string {
    return path.join(this.#instancesDir, checked(id));
  }

  ensureInstanceDirectory(id: string): string {
    const folder = this.getInstanceDirectory(id);
    mkdirSync(folder, { recursive: true });
    return folder;
  }

  /**
   * Adds an instance together with its first files. Its folder appears when `fill` is done, and is
   * deleted if `register` fails. If the program ends during `fill`, nothing stays.
   */
  async addFilledInstance<T, R>(id: string, { fill, register }: FilledInstance<T, R>): Promise<R> {
    const directory = this.getInstanceDirectory(id);
    if (existsSync(directory)) throw new Error(`There is a folder already: ${directory}`);
    mkdirSync(this.#instancesDir, { recursive: true });
    let filled!: T;
    await addWhenComplete(
      this.#instancesDir,
      () => id,
      async (folder) => {
        await mkdir(folder);
        filled = await fill(folder);
      },
    );
    try {
      return register(directory, filled);
    } catch (error) {
      await removeIfPossible(directory);
      await removeIfPossible(this.getManifestPath(id));
      throw error;
    }
  }

  getManifestPath(id: string): string {
    return path.join(this.#manifestsDir, `${checked(id)}.json`);
  }

  ensureManifestsDirectory(): string {
    mkdirSync(this.#manifestsDir, { recursive: true });
    return this.#manifestsDir;
  }

  #readRecords({ format, instances }: StoredFile): InstanceRecord[] {
    const formatThere = typeof format === 'number' ? format : 1;
    // A higher format number is kept: otherwise a newer launcher would convert the records again.
    this.#format = Math.max(this.#format, formatThere);
    // Of records with the same id, only the first is used: they would share a folder.
    const usable = uniqueBy(instances.filter(isUsable), ({ id }) => id);
    if (usable.length < instances.length) {
      this.#holdsUnread = true;
      log.error('instances.json holds records without an id of their own');
    }
    const records = usable.map((record) => ({
      ...readRecordFields(record),
      // The stored path may be another computer's, or from before the data folder was moved.
      directory: this.getInstanceDirectory(record.id),
    }));
    return formatThere < 2 ? records.map(withoutOldJava) : records;
  }

  #findLost({ saves }: StoredFile): InstanceRecord[] {
    const saved = this.#lastSave.readUnlessIn(saves);
    if (!isInstancesFile(saved)) return [];
    const there = new Set(this.#known.map(({ id }) => id));
    const lost = this.#readRecords(saved).filter(({ id }) => !there.has(id) && this.#hasFolder(id));
    if (lost.length > 0) {
      log.warn(`instances.json lacks what was saved here: ${lost.map(({ id }) => id).join(', ')}`);
    }
    return lost;
  }

  /** Whether an instance has a folder. True if unknown, such as when its drive is missing. */
  #hasFolder(id: string): boolean {
    try {
      lstatSync(this.getInstanceDirectory(id));
      return true;
    } catch (error) {
      return errorCode(error) !== 'ENOENT' || !existsSync(this.#instancesDir);
    }
  }

  /**
   * Renames the damaged files, so that somebody may rescue the list by hand. If that fails, the
   * save must fail too: it would overwrite them.
   */
  #keepDamaged(): void {
    for (const file of [this.#file, backupPath(this.#file)]) {
      if (!existsSync(file)) continue;
      log.warn(`Kept the unreadable list as ${keepDamaged(file)}`);
    }
    this.#holdsUnread = false;
  }
}

function isInstancesFile(value: unknown): value is StoredFile {
  return isJsonObject(value) && Array.isArray(value.instances);
}

/** Without a valid id nobody could tell which folder belongs to the record. */
function isUsable(record: unknown): record is InstanceRecord {
  return isJsonObject(record) && isInstanceId(record.id);
}

/** Removes the Java that earlier launchers stored for Babric: it is too old for Babric's mods. */
function withoutOldJava(record: InstanceRecord): InstanceRecord {
  const { javaComponent, ...rest } = record;
  const isOld = record.gameType === 'babric' && javaComponent === DEFAULT_JAVA_VERSION.component;
  return isOld ? rest : record;
}

function checked(id: string): string {
  if (!isInstanceId(id)) throw new Error(`Invalid instance id: "${id}"`);
  return id;
}
