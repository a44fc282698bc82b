import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { errorMessage } from '../base/errors.ts';
import { writeTextAtomic } from '../base/files/atomic.ts';
import { checkWritable } from '../base/files/check-writable.ts';
import { removeFileSync, renameFileSync } from '../base/files/held-files.ts';
import { createLogger } from '../base/log.ts';
import { platformInfo } from '../base/platform-info.ts';
import { isThere } from '../base/processes.ts';

const log = createLogger('Installation');

const VERSIONS = 'versions';
const RUN = /^run-(\d+)$/;

/**
 * A packaged program. Each version has a folder of its own, and a small file names the version that
 * starts. So an update changes nothing that runs, and takes effect with one rename: a power cut
 * leaves the old version or the new one.
 *
 * A new version is on trial until it has worked for a while. Until then, a second file names the
 * last version that worked: if the new version fails, the starter opens that version again. The
 * trial pauses while the new version waits in the tray or quits: if the system ends it by force
 * then, that is no failure. During the pause, the second file has another name.
 *
 * Several users of a computer may share the folder. So each run notes its version in a file that is
 * called after its process, and nobody's update removes that version meanwhile.
 */
export class Installation {
  /** Holds the starter and all versions. */
  readonly folder: string;
  readonly #runningVersion: string;

  constructor(folder: string, runningVersion: string) {
    this.folder = folder;
    this.#runningVersion = runningVersion;
  }

  /** Returns the installation that a program runs from; undefined when it runs from its sources. */
  static of(programDir: string): Installation | undefined {
    if (path.basename(path.dirname(programDir)) !== VERSIONS) return undefined;
    const installation = new Installation(
      path.dirname(path.dirname(programDir)),
      path.basename(programDir),
    );
    return existsSync(installation.#currentFile) ? installation : undefined;
  }

  /** The path of the starter, which always opens the current version. */
  get executable(): string {
    return path.join(this.folder, platformInfo.isWindows ? 'tarnwick.exe' : 'tarnwick');
  }

  /** The version that the starter opens. */
  get current(): string {
    return readFileSync(this.#currentFile, 'utf8').trim();
  }

  /** Notes this process's version. No update removes that version until the process ends. */
  noteRun(): void {
    const note = path.join(this.folder, `run-${process.pid}`);
    try {
      // Another user's old note may have this process id. It can be deleted, but not overwritten.
      removeFileSync(note);
      writeFileSync(note, `${this.#runningVersion}\n`);
      for (const run of this.#runs.filter(({ pid }) => !isThere(pid))) removeFileSync(run.file);
    } catch (error) {
      // Some folders let users add files, but remove only their own.
      log.info('The notes of runs stay as they are:', errorMessage(error));
    }
  }

  /** Whether somebody runs this version, or the starter may still open it. */
  isNeeded(version: string): boolean {
    const runs = this.#runs.filter(({ pid }) => isThere(pid)).map(({ file }) => file);
    return [this.#currentFile, this.#previousFile, this.#waitingFile, ...runs].some(
      (file) => existsSync(file) && readFileSync(file, 'utf8').trim() === version,
    );
  }

  has(version: string): boolean {
    return existsSync(path.join(this.versionsDir, version));
  }

  get versionsDir(): string {
    return path.join(this.folder, VERSIONS);
  }

  /** Fails, with the reason, where this copy can't update itself. */
  checkWritable(): void {
    for (const folder of [this.folder, this.versionsDir]) checkWritable(folder);
  }

  /** From the next start on, this version runs. It must have its folder already. */
  activate(version: string): void {
    this.resumeTrial();
    // If the file is there already, it names the last version that has worked.
    if (!existsSync(this.#previousFile)) {
      writeTextAtomic(this.#previousFile, `${this.#runningVersion}\n`);
    }
    writeTextAtomic(this.#currentFile, `${version}\n`);
  }

  /** Whether the running version is on trial: if it fails, the starter opens the one before. */
  get isOnTrial(): boolean {
    return existsSync(this.#previousFile) && this.current === this.#runningVersion;
  }

  /** From now on, the running version may end in any way, and doesn't count as failed. */
  pauseTrial(): void {
    if (this.isOnTrial) renameFileSync(this.#previousFile, this.#waitingFile);
  }

  /** The running version has to show again that it works. */
  resumeTrial(): void {
    if (existsSync(this.#waitingFile)) renameFileSync(this.#waitingFile, this.#previousFile);
  }

  /** The running version doesn't work: the next start goes back to the last one that did. */
  goBack(): void {
    if (!this.isOnTrial) return;
    renameFileSync(this.#previousFile, this.#currentFile);
    log.warn(`Version ${this.#runningVersion} gives way to the one before`);
  }

  /** Ends the trial: the running version works, and the starter keeps opening it. */
  confirm(): void {
    this.resumeTrial();
    if (this.isOnTrial) removeFileSync(this.#previousFile);
  }

  get #runs(): { file: string; pid: number }[] {
    return readdirSync(this.folder).flatMap((name) => {
      const pid = RUN.exec(name)?.[1];
      return pid ? [{ file: path.join(this.folder, name), pid: Number(pid) }] : [];
    });
  }

  get #currentFile(): string {
    return path.join(this.folder, 'current');
  }

  get #previousFile(): string {
    return path.join(this.folder, 'previous');
  }

  get #waitingFile(): string {
    return path.join(this.folder, 'previous-waiting');
  }
}
