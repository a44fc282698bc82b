/*
 * Keeps recent play sessions and older daily totals in memory and mirrors them in a JSON file that
 * several launchers may share. Opening a store reads that file, drops entries that are malformed
 * or too old, and writes the cleaned state back. Each change rereads the file, alters memory and
 * saves, within one lock. After a failed save memory holds more than the file, so rereading stops
 * until a save succeeds.
 */
import { existsSync } from 'node:fs';
import { systemClock, type Clock } from '../../base/clock.ts';
import {
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { withLockFile } from '../../base/files/lock-file.ts';
import { createLogger } from '../../base/log.ts';
import { startOfDay, type PlaytimeSession } from './playtime-summary.ts';

const log = createLogger('Instances/Playtime');

const VERSION = 1;
const DAY_MS = 86_400_000;
const RETENTION_MS = 14 * DAY_MS;
/** No session is really longer than this: if it seems so, the clock was changed meanwhile. */
export const LONGEST_SESSION_MS = 30 * DAY_MS;
const MAX_SESSIONS = 5000;

interface PlaytimeFile {
  version: number;
  sessions: PlaytimeSession[];
  /** Seconds played on days for which no sessions are known. */
  legacyDays: Record<string, number>;
}

/** The play sessions of the last two weeks. */
export class PlaytimeSessionStore {
  readonly #file: string;
  readonly #clock: Clock;
  #sessions: PlaytimeSession[] = [];
  #legacyDays: Record<string, number> = {};
  /** Something is only in memory, since it couldn't be saved. */
  #isAhead = false;

  constructor(file: string, clock: Clock = systemClock) {
    this.#file = file;
    this.#clock = clock;
    this.#load();
  }

  /** Takes over what a second computer or a restored backup has brought into the file. */
  refresh(): void {
    if (!this.#isAhead) this.#load({ isRefresh: true });
  }

  /**
   * Gives what is in memory without reading the file; call `refresh` first to see what others
   * wrote. This is the store's own array, not a copy.
   */
  getSessions(): readonly PlaytimeSession[] {
    return this.#sessions;
  }

  /** Seconds by day. */
  getLegacyDays(): Readonly<Record<string, number>> {
    return this.#legacyDays;
  }

  record(instanceId: string, start: number, end: number): void {
    this.#change(() => {
      this.#sessions.push({ instanceId, start, end });
      this.#prune();
      return true;
    });
  }

  removeInstance(instanceId: string): void {
    this.#change(() => {
      const kept = this.#sessions.filter((session) => session.instanceId !== instanceId);
      // Returning false spares a write when the instance had no sessions.
      if (kept.length === this.#sessions.length) return false;
      this.#sessions = kept;
      return true;
    });
  }

  /** Takes over the times that earlier launchers stored. For each day, the longer time counts. */
  absorbLegacyDays(secondsByDay: Readonly<Record<string, number>>): void {
    this.#change(() => {
      // Only a strictly longer time is news, so absorbing the same figures again for a day already
      // kept writes nothing.
      const news = Object.entries(secondsByDay).filter(
        ([day, seconds]) => isUsableDay(day, seconds) && seconds > (this.#legacyDays[day] ?? 0),
      );
      Object.assign(this.#legacyDays, Object.fromEntries(news));
      this.#prune();
      return news.length > 0;
    });
  }

  /** `change` returns whether there is something to save. */
  #change(change: () => boolean): void {
    // The file is reread inside the lock, so a session that another launcher has just added is
    // kept and not overwritten. An error from saving reaches the caller.
    withLockFile(this.#file, () => {
      this.refresh();
      if (change()) this.#save();
    });
  }

  #load({ isRefresh = false } = {}): void {
    // A missing file leaves memory as it is, and its backup isn't consulted.
    if (!existsSync(this.#file)) return;
    const read = readJsonWithBackup(this.#file, isJsonObject);
    if (!read) {
      log.error('playtime-sessions.json was unreadable and no usable backup existed');
      return;
    }
    if (read.source === 'backup') {
      // The backup is older than what is known already.
      if (isRefresh) return;
      log.warn('playtime-sessions.json was unreadable; restored from .bak backup');
    }
    const { version, sessions, legacyDays } = read.data;
    if (typeof version === 'number' && version > VERSION) {
      log.warn(
        `playtime-sessions.json was written by a newer launcher (v${version}); reading what we understand`,
      );
    }
    const storedSessions: unknown[] = Array.isArray(sessions) ? sessions : [];
    const storedDays = Object.entries(isJsonObject(legacyDays) ? legacyDays : {});
    const now = this.#clock.now();
    this.#sessions = storedSessions
      .filter((session) => isUsableSession(session, now))
      .sort((a, b) => a.start - b.start);
    const days = storedDays.filter(([day, seconds]) => isUsableDay(day, seconds));
    this.#legacyDays = Object.fromEntries(days) as Record<string, number>;

    // Compared before pruning, so this tells of malformed entries only, not of old ones.
    const isWhole =
      this.#sessions.length === storedSessions.length && days.length === storedDays.length;
    // `#prune` stands first so that it runs even if the file must be rewritten anyway. A sound,
    // current file isn't written again.
    if (!this.#prune() && isWhole && version === VERSION) return;
    try {
      this.#save();
    } catch (error) {
      log.warn('Failed to save the play time that was put right:', error);
    }
  }

  /** Returns whether something was dropped. */
  #prune(): boolean {
    const cutoff = this.#clock.now() - RETENTION_MS;
    let sessions = this.#sessions.filter((session) => session.end >= cutoff);
    if (sessions.length > MAX_SESSIONS) {
      sessions = sessions.sort((a, b) => a.start - b.start).slice(-MAX_SESSIONS);
    }
    const days = Object.entries(this.#legacyDays);
    // A day goes once its midnight is before the cutoff: at noon on 30 March, 17 March stays and
    // 16 March goes.
    const keptDays = days.filter(([day]) => (startOfDay(day) ?? -Infinity) >= cutoff);
    // Must be worked out before the fields below are replaced, or nothing would seem dropped.
    const dropped = sessions.length < this.#sessions.length || keptDays.length < days.length;
    this.#sessions = sessions;
    this.#legacyDays = Object.fromEntries(keptDays);
    return dropped;
  }

  #save(): void {
    // Set before writing, so that it stays true if the write throws. The next change then skips
    // the reread and saves the unsaved entries along with its own.
    this.#isAhead = true;
    writeJsonWithBackup(this.#file, {
      version: VERSION,
      sessions: this.#sessions,
      legacyDays: this.#legacyDays,
    } satisfies PlaytimeFile);
    this.#isAhead = false;
  }
}

/**
 * A start up to one day ahead of the clock is accepted. An end equal to the start passes too.
 */
function isUsableSession(value: unknown, now: number): value is PlaytimeSession {
  if (!isJsonObject(value)) return false;
  const { instanceId, start, end } = value;
  return (
    typeof instanceId === 'string' &&
    instanceId !== '' &&
    isFiniteNumber(start) &&
    isFiniteNumber(end) &&
    start > 0 &&
    end >= start &&
    end - start <= LONGEST_SESSION_MS &&
    start <= now + DAY_MS
  );
}

function isUsableDay(day: string, seconds: unknown): boolean {
  return startOfDay(day) !== undefined && isFiniteNumber(seconds) && seconds > 0;
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
