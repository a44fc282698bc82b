import { existsSync, mkdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import {
  backupPath,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { keepAside } from '../../base/files/keep-aside.ts';
import { addWhenComplete, removeIfPossible } from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { getDataDirStartup } from '../../core/data-dir/startup.ts';
import { DEFAULT_JAVA_VERSION } from '../../gamefiles/versions/version-resolver.ts';
import { isInstanceId } from './instance-ids.ts';
import { readRecordFields } from './record-fields.ts';

const log = createLogger('Instances/Storage');

export interface InstancesFile {
  /** In the library's order. */
  instances: InstanceRecord[];
}

/** Earlier files have none. */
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
  /** The file holds something that could not be read, and that a save would destroy. */
  #holdsUnread = false;

  constructor(options: { file: string; instancesDir: string; manifestsDir: string }) {
    this.#file = options.file;
    this.#instancesDir = options.instancesDir;
    this.#manifestsDir = options.manifestsDir;
  }

  /** A list that can't be read counts as empty. */
  load(): InstancesFile {
    const read = readJsonWithBackup(this.#file, isInstancesFile);
    if (!read) {
      this.#holdsUnread = [this.#file, backupPath(this.#file)].some((file) => existsSync(file));
      if (existsSync(this.#file)) {
        log.error('instances.json was unreadable and no usable backup existed');
      }
      return { instances: [] };
    }
    if (read.source === 'backup') {
      log.warn(`instances.json was ${read.liveState}; restored from .bak backup`);
    }
    // Two records can't share a folder, and no page could tell them apart.
    const instances = uniqueBy(read.data.instances.filter(isUsable), ({ id }) => id);
    this.#holdsUnread = instances.length < read.data.instances.length;
    if (this.#holdsUnread) log.error('instances.json holds records without an id of their own');
    const records = instances.map(readRecordFields);
    return { instances: 'format' in read.data ? records : records.map(withoutOldJava) };
  }

  save(file: InstancesFile): void {
    getDataDirStartup().assertNotLost();
    if (this.#holdsUnread) this.#keepAside();
    writeJsonWithBackup(this.#file, { format: FORMAT, ...file });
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
   * For an instance that begins with files. Its folder gets its place when it is filled, and goes
   * again when the instance can't be registered. Of a program that ends before, nothing stays.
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

  /** Somebody may still rescue the list by hand. Fails when the files can't be kept. */
  #keepAside(): void {
    for (const file of [this.#file, backupPath(this.#file)]) {
      if (!existsSync(file)) continue;
      log.warn(`Kept the unreadable list as ${keepAside(file)}`);
    }
    this.#holdsUnread = false;
  }
}

function isInstancesFile(value: unknown): value is InstancesFile {
  return isJsonObject(value) && Array.isArray(value.instances);
}

/** Without a valid id nobody could tell which folder belongs to the record. */
function isUsable(record: unknown): record is InstanceRecord {
  return isJsonObject(record) && isInstanceId(record.id);
}

/** In earlier files Babric has the game's own Java, which nobody chose and its mods don't run in. */
function withoutOldJava(record: InstanceRecord): InstanceRecord {
  const { javaComponent, ...rest } = record;
  const isOld = record.gameType === 'babric' && javaComponent === DEFAULT_JAVA_VERSION.component;
  return isOld ? rest : record;
}

function checked(id: string): string {
  if (!isInstanceId(id)) throw new Error(`Invalid instance id: "${id}"`);
  return id;
}
