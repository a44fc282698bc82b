import { isFresh } from '../../../bridge/is-fresh.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import type { Clock } from '../../base/clock.ts';
import { createLogger } from '../../base/log.ts';
import { factsOf } from '../../gamefiles/downloads/file-facts.ts';
import { missingFiles, neededFiles } from '../../gamefiles/downloads/needed-files.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import { isComingBack } from '../loaders/install-mark.ts';
import { areProcessorsDone } from '../loaders/processors.ts';

const log = createLogger('Game/Launch');

const FRESH_MS = 30_000;
const LISTED_FILES = 5;

export type FilesReady =
  | { ready: true }
  /** `recoverable`: a download can bring the files back. */
  | { ready: false; error: string; recoverable: boolean };

/** Checks whether the game's files are there and have the right size, but doesn't read them. */
export class FilesReadyCheck {
  readonly #clock: Clock;
  /** By version. */
  readonly #results = new Map<string, { result: FilesReady; takenAt: number }>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** The result may be some seconds old. */
  async check(version: ResolvedVersion): Promise<FilesReady> {
    const known = this.#results.get(version.id);
    if (known && isFresh(known.takenAt, FRESH_MS, this.#clock.now())) return known.result;
    const takenAt = this.#clock.now();
    const result = await lookAtFiles(version);
    this.#results.set(version.id, { result, takenAt });
    return result;
  }

  /** Called when a version's files may have changed. Without an id, this means all versions. */
  invalidate(versionId?: string): void {
    if (versionId === undefined) this.#results.clear();
    else this.#results.delete(versionId);
  }
}

async function lookAtFiles(version: ResolvedVersion): Promise<FilesReady> {
  const clientJar = clientJarPath(version.jar);
  const facts = await factsOf(clientJar);
  if (!facts) {
    log.warn(`Client JAR not found: ${clientJar}`);
    if (!version.clientDownload?.url && !version.jarMods?.base.url) {
      const error = 'The client JAR is missing and there is no download source for this version.';
      return notReady(error, { recoverable: false });
    }
    return notReady('The client JAR is missing. Repair the instance to restore it.');
  }

  const expected = version.clientDownload?.size ?? 0;
  if (expected > 0 && facts.size !== expected) {
    log.warn(
      `Client JAR has ${facts.size} bytes instead of ${expected}, likely corrupt from an ` +
        'antivirus quarantine or an interrupted write',
    );
    return notReady(
      'The client JAR is corrupted or incomplete. Repair the instance to restore it.',
    );
  }

  // This must come first: it brings back files if the program ended in the middle of a repair.
  const isLoaderComplete = await areProcessorsDone(version);
  const absent = await missingFiles(neededFiles(version));
  const missing = absent.filter((file) => !isComingBack(file));
  if (missing.length === 0) {
    if (isLoaderComplete) return { ready: true };
    log.warn(`The processors of ${version.id} have not run, or what they made is gone`);
    return notReady('The mod loader is incomplete. Repair the instance to complete it.');
  }
  log.warn(`${missing.length} files missing:`, missing.slice(0, LISTED_FILES).join(', '));
  return notReady(
    `Game libraries are missing (${missing.length}). Repair the instance to restore them.`,
  );
}

function notReady(error: string, { recoverable = true } = {}): FilesReady {
  return { ready: false, error, recoverable };
}
