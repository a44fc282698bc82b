import type { AccountSummary } from '../../../bridge/records/accounts.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { isJsonObject, readJsonWithBackup } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { processStart } from './process-start.ts';
import type { RunningGame } from './running-game.ts';

const log = createLogger('Game/Notes');

/** What the launcher needs after a restart to take over a running game. */
export interface GameNote extends Pick<RunningGame, 'instance' | 'startTime' | 'nativesDir'> {
  account: AccountSummary;
  pid: number;
  /** Distinguishes the game from a later process that got the same id. */
  processStart: string;
}

/** Notes on disk of the running games, which may outlive the launcher. */
export class GameNotes {
  readonly #file: string;
  #notes: GameNote[] = [];

  constructor(file: string) {
    this.#file = file;
  }

  /** Returns the notes that an earlier launcher left. */
  load(): readonly GameNote[] {
    const stored = readJsonWithBackup(this.#file, isJsonObject)?.data.games;
    this.#notes = Array.isArray(stored) ? stored.filter(isNote) : [];
    return this.#notes;
  }

  async add(game: RunningGame): Promise<void> {
    const { instance, account, startTime, nativesDir } = game;
    const { pid } = game.process;
    if (pid === undefined) return;
    const { accessToken: _, ...summary } = account;
    try {
      const start = await processStart(pid);
      if (game.exitCode !== undefined) return;
      const note = { instance, account: summary, startTime, nativesDir, pid, processStart: start };
      this.#save([...this.#notes, note]);
    } catch (error) {
      log.debug(`No note of ${instance.id}:`, error);
    }
  }

  /** Remembers that play time is recorded until `now`. The launcher's next run records the rest. */
  countUntil(now: number): void {
    if (this.#notes.length > 0)
      this.#save(this.#notes.map((note) => ({ ...note, startTime: now })));
  }

  remove(pid: number | undefined): void {
    if (this.#notes.some((note) => note.pid === pid)) {
      this.#save(this.#notes.filter((note) => note.pid !== pid));
    }
  }

  #save(notes: GameNote[]): void {
    this.#notes = notes;
    try {
      writeJsonAtomic(this.#file, { games: notes });
    } catch (error) {
      log.warn('Failed to note the running games:', error);
    }
  }
}

function isNote(value: unknown): value is GameNote {
  return (
    isJsonObject(value) &&
    Number.isInteger(value.pid) &&
    (value.pid as number) > 1 &&
    typeof value.processStart === 'string' &&
    typeof value.startTime === 'number' &&
    typeof value.nativesDir === 'string' &&
    isJsonObject(value.account) &&
    isJsonObject(value.instance) &&
    typeof value.instance.id === 'string' &&
    typeof value.instance.directory === 'string'
  );
}
