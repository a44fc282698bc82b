import { readdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import type { FSWatcher } from 'chokidar';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { createLogger, type Logger } from '../../base/log.ts';

export interface DirectoryWatcherOptions {
  /** What the lines of this watcher are marked with in the log. */
  scope: string;
  resolveDir: (instance: InstanceRecord) => string;
  fileFilter: RegExp;
  /** If true, files that already exist when watching starts are never reported. */
  snapshotExisting?: boolean;
  /** A new file is not reported if it comes sooner than this after the last report. */
  debounceMs?: number;
  /** How long a new file must keep its size until it counts as complete. */
  settleMs?: number;
  clock?: Clock;
  onFile: (instance: InstanceRecord, file: string) => unknown;
}

interface Watch {
  instance: InstanceRecord;
  folder: string;
  /** Names of files that are older than the watch, or were noticed already. */
  ignored: Set<string>;
  lastReportAt: number;
  watcher?: FSWatcher;
  /** Ends a call of `watch` that still waits for the watcher to be ready. */
  endStart?: () => void;
}

/** Reports new files in one folder of each instance that is watched. */
export class InstanceDirectoryWatcher {
  readonly #options: DirectoryWatcherOptions;
  readonly #log: Logger;
  readonly #watches = new Map<string, Watch>();

  constructor(options: DirectoryWatcherOptions) {
    this.#options = options;
    this.#log = createLogger(options.scope);
  }

  /** Makes the folder if need be. Resolves when the watch has begun. */
  async watch(instance: InstanceRecord): Promise<void> {
    const { id } = instance;
    if (this.#watches.has(id)) return;
    const folder = this.#options.resolveDir(instance);
    // Old files are listed before the first `await`, so that `lookAgain` never reports them as new.
    const ignored = this.#options.snapshotExisting
      ? this.#matchingNames(folder)
      : new Set<string>();
    const watch: Watch = { instance, folder, ignored, lastReportAt: -Infinity };
    this.#watches.set(id, watch);
    try {
      await mkdir(folder, { recursive: true });
    } catch (error) {
      this.#log.warn(`Failed to mkdir ${folder}, skipping watch:`, error);
      if (this.#watches.get(id) === watch) this.#watches.delete(id);
      return;
    }
    await this.#follow(watch);
  }

  async unwatch(instanceId: string): Promise<void> {
    const watch = this.#watches.get(instanceId);
    this.#watches.delete(instanceId);
    watch?.endStart?.();
    try {
      await watch?.watcher?.close();
    } catch (error) {
      this.#log.debug(`Failed to close the watcher of instance ${instanceId}:`, error);
    }
  }

  /** Reports a file that the caller has noticed, unless the watcher has already reported it. */
  async report(instance: InstanceRecord, file: string): Promise<void> {
    const watch = this.#watches.get(instance.id);
    if (watch) await this.#report(watch, file);
    else await this.#options.onFile(instance, file);
  }

  /** Reports new files at once: the watcher notices them only after a while. */
  async lookAgain(instanceId: string): Promise<void> {
    const watch = this.#watches.get(instanceId);
    if (!watch) return;
    for (const name of this.#matchingNames(watch.folder)) {
      await this.#report(watch, path.join(watch.folder, name));
    }
  }

  async disposeAll(): Promise<void> {
    await Promise.all([...this.#watches.keys()].map((id) => this.unwatch(id)));
  }

  #matchingNames(folder: string): Set<string> {
    try {
      const names = readdirSync(folder);
      return new Set(names.filter((name) => this.#options.fileFilter.test(name)));
    } catch {
      // The folder may not exist yet.
      return new Set();
    }
  }

  async #follow(watch: Watch): Promise<void> {
    const { instance, folder } = watch;
    const { watch: watchFolder } = await import('chokidar');
    // `unwatch` may have been called during the import.
    if (this.#watches.get(instance.id) !== watch) return;
    const watcher = watchFolder(folder, {
      ignoreInitial: true,
      depth: 0,
      awaitWriteFinish: {
        stabilityThreshold: this.#options.settleMs ?? 500,
        pollInterval: 100,
      },
    });
    watch.watcher = watcher;
    watcher.on('add', (file) => void this.#report(watch, file));
    watcher.on('error', (error) =>
      this.#log.warn(`Watcher error for instance ${instance.id}:`, error),
    );
    await new Promise<void>((resolve) => {
      watch.endStart = resolve;
      watcher.once('ready', resolve);
    });
    this.#log.info(`Watching ${folder} for instance ${instance.id}`);
  }

  async #report(watch: Watch, file: string): Promise<void> {
    const { fileFilter, debounceMs = 0, clock = systemClock, onFile } = this.#options;
    const { instance, ignored } = watch;
    const name = path.basename(file);
    if (!fileFilter.test(name) || ignored.has(name)) return;
    ignored.add(name);
    const now = clock.now();
    if (now - watch.lastReportAt < debounceMs) {
      this.#log.debug(`Debounced ${name} for instance ${instance.id}`);
      return;
    }
    watch.lastReportAt = now;
    try {
      await onFile(instance, file);
    } catch (error) {
      this.#log.warn(`Failed to report ${name} for instance ${instance.id}:`, error);
    }
  }
}
