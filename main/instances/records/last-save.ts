import { randomUUID } from 'node:crypto';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { isJsonObject, readJsonWithBackup } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instances/LastSave');

/** What a list notes: for each computer, the name of its last save that the list includes. */
type IncludedSaves = Record<string, unknown>;

/**
 * A copy of the instance list as this computer has last saved it, in the launcher's own folder. If
 * two computers share the data folder through a cloud, and both change the list before the cloud has
 * passed it on, the cloud keeps only one of the two lists. What that one lacks comes from the copy.
 */
export class LastSave {
  readonly #file: string;
  readonly #listFile: string;
  /** Both names are random: two computers can have the same host name and folders. */
  #names: { computer: string; save: string } | undefined;

  constructor(file: string, listFile: string) {
    this.#file = file;
    this.#listFile = listFile;
  }

  /** Returns the list of the last save if the present list notes saves, but not this one. */
  readUnlessIn(included: unknown): unknown {
    const { computer, save, listFile, list } =
      readJsonWithBackup(this.#file, isJsonObject)?.data ?? {};
    if (typeof computer !== 'string' || typeof save !== 'string') return undefined;
    this.#names = { computer, save };
    // The player may have chosen another data folder since.
    const isMissing = isJsonObject(included) && included[computer] !== save;
    return isMissing && listFile === this.#listFile ? list : undefined;
  }

  /**
   * Copies a list that is about to be saved, and returns what it has to note. `included` is what the
   * file notes so far. If the copy can't be written, the note still names the save before, as the old
   * copy does: otherwise the next start would bring back what was deleted since.
   */
  write(list: unknown, included: unknown): IncludedSaves {
    const names = { computer: this.#names?.computer ?? randomUUID(), save: randomUUID() };
    try {
      writeJsonAtomic(this.#file, { ...names, listFile: this.#listFile, list });
      this.#names = names;
    } catch (error) {
      log.warn('Failed to copy the instance list:', errorMessage(error));
    }
    const own = this.#names && { [this.#names.computer]: this.#names.save };
    return { ...(isJsonObject(included) && included), ...own };
  }
}
