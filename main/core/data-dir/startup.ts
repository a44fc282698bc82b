import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { DataDirMigrationStatus } from '../../../bridge/records/storage.ts';
import { errorMessage, isDiskFull } from '../../base/errors.ts';
import { flushNames } from '../../base/files/flush.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { broadcastToWindows } from '../bridge.ts';
import { withEveryInstance } from '../instance-lock.ts';
import { BOOT_FILE, DATA_DIR, DEFAULT_DATA_DIR, isDataDirEntry } from '../paths.ts';
import { getGames } from '../registry.ts';
import { restartNow } from '../restart.ts';
import { showMainWindow } from '../windows/main-window.ts';
import { readBootConfig, writeBootConfig } from './boot-config.ts';
import { makeRoom, writeWithRoom } from './change.ts';
import { assertReadableLibrary, DATA_MARK, holdsData, LIBRARY } from './data-folder.ts';
import { leaveSource, moveDataDirEntries } from './move-entries.ts';
import { mendLinks } from './moved-links.ts';

const log = createLogger('DataDir');

type RecoveryChoice = 'retry' | 'fallback';

export interface DataDirOptions {
  bootFile: string;
  /** The data folder of this run: a change takes effect at the next start. */
  dataDir: string;
  defaultDataDir: string;
  /** Games of an earlier run may still be running, such as after the launcher was killed. */
  isAnyGameRunning: () => boolean;
  /** Called when the user has to decide how to go on: the window must show. */
  onTrouble: () => void;
  /** Frees space on the launcher's own drive. */
  makeRoom: () => Promise<void>;
  /** Starts the program again; this process ends at once. */
  relaunch: () => never;
}

/**
 * Prepares the data folder before anything reads it: moves the data there if the user asked for it,
 * and waits until the folder can be used. Later it notices when the folder's drive is missing.
 */
export class DataDirStartup {
  readonly #options: DataDirOptions;
  readonly #started = Promise.withResolvers<void>();
  #waiting: Promise<void> | undefined = this.#started.promise;
  #wasSeen = false;
  #status: DataDirMigrationStatus = { phase: 'idle', percent: 0 };
  #question: { fallback: string; answer: (choice: RecoveryChoice) => void } | undefined;

  constructor(options: DataDirOptions) {
    this.#options = options;
  }

  get status(): DataDirMigrationStatus {
    return this.#status;
  }

  /**
   * What to wait for before using the data folder; undefined when the folder can be used now. At
   * the start this is the end of `run`, even if `run` fails. Later it is the return of a missing
   * drive: using the folder earlier would create an empty one in the drive's place.
   */
  get waiting(): Promise<void> | undefined {
    if (this.#wasSeen && !holdsData(this.#options.dataDir)) {
      this.#wasSeen = false;
      this.#waiting = this.#untilAvailable({ isKnown: true }).then(
        () => (this.#waiting = undefined),
      );
    }
    return this.#waiting;
  }

  /**
   * Fails while the data folder's drive is missing. Called before the list of instances is saved:
   * saving it would create a new data folder in the drive's place.
   */
  assertNotLost(): void {
    const { waiting } = this;
    if (waiting && waiting !== this.#started.promise) {
      throw new Error(`The data folder is gone: ${this.#options.dataDir}`);
    }
  }

  /** Finishes a move that was asked for, and sees to it that the folder can be used. */
  async run(): Promise<void> {
    try {
      await this.#wake();
      await this.#resumeMove();
      await this.#settle();
    } finally {
      this.#waiting = undefined;
      this.#started.resolve();
    }
  }

  /**
   * Goes on as the user chose. Does nothing if no choice is awaited. Fails if the choice can't be
   * recorded, as on a full disk: the user can then choose again.
   */
  recover(choice: RecoveryChoice): void {
    const question = this.#question;
    if (!question || (choice !== 'retry' && choice !== 'fallback')) return;
    if (choice === 'fallback') this.#recordFolder(question.fallback);
    this.#question = undefined;
    question.answer(choice);
  }

  /** Wakes sleeping drives: the next steps would block the pages until the drives are awake. */
  async #wake(): Promise<void> {
    const { bootFile, dataDir } = this.#options;
    const folders = new Set([dataDir, readBootConfig(bootFile).prevDataDir ?? dataDir]);
    await Promise.allSettled([...folders].map((folder) => readFile(path.join(folder, LIBRARY))));
  }

  async #resumeMove(): Promise<void> {
    const { bootFile, dataDir, isAnyGameRunning, relaunch } = this.#options;
    const { prevDataDir: source, hasArrived } = readBootConfig(bootFile);
    if (!source || source === dataDir || hasArrived) return;
    for (;;) {
      try {
        if (!isAnyGameRunning()) return await this.#move(source);
        log.warn(`A game runs, and would go on saving there: the data stays in ${source}`);
        this.#recordFolder(source);
        break;
      } catch (error) {
        log.error('Data directory move failed:', error);
        const trouble = { kind: 'move-failed', path: dataDir } as const;
        if ((await this.#askUser(trouble, error, source)) === 'fallback') break;
      }
    }
    relaunch();
  }

  async #move(source: string): Promise<void> {
    const { bootFile, dataDir, defaultDataDir } = this.#options;
    const chosen = dataDir === defaultDataDir ? undefined : dataDir;
    // The launcher may have made a library in the default folder, but the mark comes only with the data.
    const hasCome = chosen ? holdsData(chosen) : existsSync(path.join(dataDir, DATA_MARK));
    if (!hasCome && source !== defaultDataDir) {
      // Unlike the default folder, one that the user chose can be on a missing drive.
      if (!holdsData(source)) throw new Error(`There is no data in ${source}`);
    } else if (!existsSync(source)) {
      log.warn(`Pending move source missing: ${source}; clearing marker`);
      writeBootConfig(bootFile, { dataDir: chosen });
      return;
    }
    const noteArrival = async (): Promise<void> => {
      // Otherwise a power cut could undo the move and leave the record of it.
      await flushNames(dataDir);
      writeBootConfig(bootFile, { dataDir: chosen, prevDataDir: source, hasArrived: true });
    };
    log.info(`Data directory move pending: ${source} -> ${dataDir}`);
    this.#setStatus({ phase: 'running', percent: 0 });
    // A chosen folder isn't created: with its drive missing, data would go to another drive.
    if (!chosen) await mkdir(dataDir, { recursive: true });
    // `withEveryInstance` keeps the program running: a move that breaks off has to begin anew.
    await withEveryInstance(() =>
      moveDataDirEntries({
        source,
        target: dataDir,
        isMoved: isDataDirEntry,
        onProgress: (percent) => this.#setStatus({ phase: 'running', percent }),
        noteArrival: () => writeWithRoom(noteArrival, this.#options),
      }),
    );
  }

  /** Waits until the folder can be used. If the data has moved there, its former folder is cleared. */
  async #settle(): Promise<void> {
    const { bootFile, dataDir, defaultDataDir } = this.#options;
    const { prevDataDir, hasArrived = false, isMarked = false } = readBootConfig(bootFile);
    const former = hasArrived ? prevDataDir : undefined;
    if (!former && dataDir === defaultDataDir) return;
    await this.#untilAvailable({ isKnown: isMarked || hasArrived });
    if (isMarked) return;
    try {
      if (former) await this.#clear(former);
      this.#recordFolder(dataDir);
    } catch (error) {
      log.warn('The next start has to settle the data folder again:', errorMessage(error));
    }
  }

  /** Clears the former folder. What can't be deleted stays there. */
  async #clear(source: string): Promise<void> {
    const { bootFile, dataDir } = this.#options;
    const move = { source, target: dataDir, isMoved: isDataDirEntry };
    this.#setStatus({ phase: 'running', percent: 100 });
    try {
      await withEveryInstance(async () => {
        // Comes first: if the source has to stay for now, the player must not save there through an
        // old link, since a later start deletes it.
        await mendLinks(dataDir, move);
        // A power cut must bring back neither the old links nor the record by which all is still in
        // the source.
        for (const folder of [dataDir, path.dirname(bootFile)]) {
          await writeWithRoom(() => flushNames(folder), this.#options);
        }
        await leaveSource(move);
      });
      log.info('Data directory move complete');
    } finally {
      // The player can go on: all data is in its place.
      this.#setStatus({ phase: 'complete', percent: 100 });
    }
  }

  /**
   * Waits until the data folder can be written: writing the mark shows that. With `isKnown`, the
   * folder has held the data before, and must still hold it.
   */
  async #untilAvailable({ isKnown }: { isKnown: boolean }): Promise<void> {
    const { dataDir, defaultDataDir, relaunch } = this.#options;
    for (;;) {
      try {
        if (isKnown && !holdsData(dataDir)) throw new Error(`There is no data in ${dataDir}`);
        await assertReadableLibrary(dataDir);
        // Appends to the mark, which may be hidden: Windows lets nobody overwrite a hidden file.
        await writeFile(path.join(dataDir, DATA_MARK), '', { flag: 'a' });
        this.#wasSeen = true;
        if (this.#status.phase === 'error') this.#setStatus({ phase: 'complete', percent: 100 });
        return;
      } catch (error) {
        log.error(`Data directory unavailable: ${dataDir}: ${errorMessage(error)}`);
        const trouble = { kind: 'unavailable', path: dataDir } as const;
        if ((await this.#askUser(trouble, error, defaultDataDir)) === 'fallback') relaunch();
      }
    }
  }

  /** The choice "fallback" is recorded when it resolves. The caller has to start the program again. */
  #askUser(
    trouble: { kind: 'move-failed' | 'unavailable'; path: string },
    reason: unknown,
    fallback: string,
  ): Promise<RecoveryChoice> {
    const error = {
      ...trouble,
      ...(isDiskFull(reason) && { isDiskFull: true }),
      reason: errorMessage(reason),
    };
    this.#setStatus({ phase: 'error', percent: 0, error });
    this.#options.onTrouble();
    return new Promise((answer) => {
      this.#question = { fallback, answer };
    });
  }

  /** Has the next start use a folder that holds the data, or the default one. */
  #recordFolder(folder: string): void {
    const { bootFile, defaultDataDir } = this.#options;
    writeBootConfig(bootFile, folder === defaultDataDir ? {} : { dataDir: folder, isMarked: true });
  }

  #setStatus(status: DataDirMigrationStatus): void {
    this.#status = status;
    broadcastToWindows('migration:status', status);
  }
}

export const getDataDirStartup = service(
  () =>
    new DataDirStartup({
      bootFile: BOOT_FILE,
      dataDir: DATA_DIR,
      defaultDataDir: DEFAULT_DATA_DIR,
      isAnyGameRunning: () => getGames().getRunningCount() > 0,
      onTrouble: showMainWindow,
      makeRoom,
      relaunch: restartNow,
    }),
);

export function runDataDirStartup(): Promise<void> {
  return getDataDirStartup().run();
}

/** Resolves when the data folder can be used, or when `runDataDirStartup` has failed. */
export async function waitForDataDirReady(): Promise<void> {
  await dataDirWaiting();
}

/** What to wait for until the data folder can be used; undefined when it can be used now. */
export function dataDirWaiting(): Promise<void> | undefined {
  return getDataDirStartup().waiting;
}
