/*
 * Tests the daily summary and the session store together with real files in a temporary folder and
 * a clock moved by hand. The summary tests pass sessions straight in and compare seconds per day.
 * The store tests write through one store and mostly check through a newly opened one, or through
 * the raw JSON, so they prove what reached the disk and not just what memory holds.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { ManualClock } from '../../../tests/manual-clock.ts';
import { PlaytimeSessionStore } from './playtime-sessions.ts';
import { summarizePlaytime, type PlaytimeSession } from './playtime-summary.ts';

// The clocks go forward on 29 March 2026.
beforeAll(() => void vi.stubEnv('TZ', 'Europe/Warsaw'));
afterAll(() => void vi.unstubAllEnvs());

/**
 * Text without an offset is read as local time, which is also how the summary divides days.
 */
const at = (text: string): number => new Date(text).getTime();
/**
 * In seconds, like the summary's figures, whereas sessions hold milliseconds.
 */
const HOUR = 3600;
const session = (start: string, end: string, instanceId = 'a'): PlaytimeSession => ({
  instanceId,
  start: at(start),
  end: at(end),
});

describe('the summary', () => {
  const now = at('2026-03-30T12:00');
  // Leaves out days without play, so that a test lists only the days it expects to be filled.
  const summarize = (sessions: PlaytimeSession[], legacy: Record<string, number> = {}) => {
    const summary = summarizePlaytime(sessions, legacy, now);
    const played = summary.daily.filter(({ seconds }) => seconds > 0);
    const days = Object.fromEntries(played.map(({ day, seconds }) => [day, seconds]));
    return { ...summary, days };
  };

  it('covers fourteen days, today last', () => {
    const { daily, chartDays } = summarize([]);
    expect(daily).toHaveLength(14);
    expect([daily[0]?.day, daily[13]?.day]).toEqual(['2026-03-17', '2026-03-30']);
    expect(chartDays).toBe(7);
  });

  it('splits a session at midnight', () => {
    expect(summarize([session('2026-03-26T23:00', '2026-03-27T01:00')]).days).toEqual({
      '2026-03-26': HOUR,
      '2026-03-27': HOUR,
    });
  });

  // Sorted by start, the first hour counts in full, the ten minutes inside it add nothing, and the
  // last session adds only 11:00 to 12:00. That makes two hours, yet all three sessions are
  // counted and the longest keeps its full 90 minutes.
  it('counts time once in which two games ran', () => {
    const { days, sessionCount, longestSessionSeconds } = summarize([
      session('2026-03-27T10:30', '2026-03-27T12:00', 'b'),
      session('2026-03-27T10:00', '2026-03-27T11:00'),
      session('2026-03-27T10:10', '2026-03-27T10:20'),
    ]);
    expect(days).toEqual({ '2026-03-27': 2 * HOUR });
    expect([sessionCount, longestSessionSeconds]).toEqual([3, 1.5 * HOUR]);
  });

  it('never shows more than the day had, also when the clocks change', () => {
    // Spans 47 real hours, since 29 March has only 23. On 28 March the 20,000 older seconds come
    // on top of a full day and are cut off at 86,400.
    const whole = session('2026-03-28T00:00', '2026-03-30T00:00');
    expect(summarize([whole], { '2026-03-28': 20_000, '2026-03-27': 60 }).days).toEqual({
      '2026-03-27': 60,
      '2026-03-28': 24 * HOUR,
      '2026-03-29': 23 * HOUR,
    });
  });

  // The chart begins at midnight on 24 March, so twelve hours of the first session remain and the
  // second falls outside.
  it('counts only the part of a session that the chart shows', () => {
    const { sessionCount, longestSessionSeconds } = summarize([
      session('2026-03-21T12:00', '2026-03-24T12:00'),
      session('2026-03-20T12:00', '2026-03-20T13:00'),
    ]);
    expect([sessionCount, longestSessionSeconds]).toEqual([1, 12 * HOUR]);
  });
});

describe('the sessions', () => {
  let folder: string;
  let file: string;
  let clock: ManualClock;
  beforeEach(() => {
    folder = mkdtempSync(path.join(tmpdir(), 'playtime-'));
    file = path.join(folder, 'playtime-sessions.json');
    clock = new ManualClock(at('2026-03-30T12:00'));
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  // Each call reads the file anew, as a restarted launcher would, but all stores share one clock.
  const open = (): PlaytimeSessionStore => new PlaytimeSessionStore(file, clock);
  const stored = () => JSON.parse(readFileSync(file, 'utf8'));
  const good = session('2026-03-29T10:00', '2026-03-29T11:00');

  it('are kept for two weeks and go with their instance', () => {
    const store = open();
    expect(existsSync(file)).toBe(false);
    store.record('a', good.start, good.end);
    store.record('b', good.start, good.end);
    expect(open().getSessions()).toHaveLength(2);
    store.removeInstance('b');
    expect(open().getSessions()).toEqual([good]);
    // The cutoff is now noon on 30 March, after the session's end. Merely opening the store drops
    // it and saves the shorter list.
    clock.advance(14 * 86_400_000);
    expect(open().getSessions()).toEqual([]);
    expect(stored().sessions).toEqual([]);
  });

  it('drop what makes no sense when they are read', () => {
    // In order: no instance, an end before the start, a start that is text, 31 days where 30 are
    // allowed, a start 36 hours ahead, and no object at all.
    const wrong = [
      { ...good, instanceId: '' },
      { ...good, start: good.end + 1 },
      { ...good, start: 'x' },
      { ...good, start: good.end - 31 * 86_400_000 },
      session('2026-04-01T00:00', '2026-04-01T01:00'),
      null,
    ];
    const legacyDays = { '2026-13-01': 5, '2026-02-30': 5, '2026-03-28': 0, '2026-03-27': 9 };
    // The differing version number alone would also cause the rewrite to version 1.
    writeFileSync(file, JSON.stringify({ version: 2, sessions: [...wrong, good], legacyDays }));
    expect(open().getSessions()).toEqual([good]);
    expect(stored()).toEqual({ version: 1, sessions: [good], legacyDays: { '2026-03-27': 9 } });
  });

  it('come from the backup of a damaged file only', () => {
    const store = open();
    store.record('a', good.start, good.end);
    store.record('b', good.start, good.end);
    // Valid JSON, but not an object, so it counts as damaged. The backup is one save behind and
    // thus holds only the first session.
    writeFileSync(file, '[]');
    expect(open().getSessions()).toEqual([good]);
    rmSync(file);
    expect(open().getSessions()).toEqual([]);
  });

  it('are those of all launchers that share the file, and none is lost that a full disk refused', () => {
    const [here, there] = [open(), open()];
    there.record('there', good.start, good.end);
    // A folder in the place of the temporary file makes the write fail, standing in for a full
    // disk.
    mkdirSync(`${file}.tmp`);
    expect(() => here.record('refused', good.start, good.end)).toThrow();
    rmSync(`${file}.tmp`, { recursive: true });
    // `here` picked up the other store's session before its failed save. It now skips the reread,
    // so the refused session is still in memory and is saved with this one.
    here.record('here', good.start, good.end);
    const ids = stored().sessions.map(({ instanceId }: PlaytimeSession) => instanceId);
    expect(ids).toEqual(['there', 'refused', 'here']);
  });

  it('lose the earliest start when there are too many', () => {
    // These start 1 to 5,000 ms after `good`, so the session recorded next is the earliest, though
    // it is added last, and is the one dropped.
    const many = Array.from({ length: 5000 }, (_, i) => ({ ...good, start: good.start + 1 + i }));
    writeFileSync(file, JSON.stringify({ version: 1, sessions: many, legacyDays: {} }));
    const store = open();
    store.record('a', good.start, good.end);
    expect(store.getSessions()).toHaveLength(5000);
    expect(store.getSessions()[0]?.start).toBe(good.start + 1);
  });

  it('keep the larger figure when days of earlier launchers are taken over twice', () => {
    const store = open();
    // 1 March is older than two weeks and `x` is no date, so neither is kept.
    store.absorbLegacyDays({ '2026-03-28': 100, '2026-03-27': 50, '2026-03-01': 10, x: 5 });
    // Days are compared one by one: 70 loses to 100, while 60 replaces 50.
    store.absorbLegacyDays({ '2026-03-28': 70, '2026-03-27': 60 });
    expect(open().getLegacyDays()).toEqual({ '2026-03-28': 100, '2026-03-27': 60 });
  });
});
