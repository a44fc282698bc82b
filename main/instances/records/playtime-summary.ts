import type { PlaytimeSummary } from '../../../bridge/records/playtime.ts';

/** One run of a game, in milliseconds since the epoch. */
export interface PlaytimeSession {
  instanceId: string;
  start: number;
  end: number;
}

interface Span {
  start: number;
  end: number;
}

const SUMMARY_DAYS = 14;
const CHART_DAYS = 7;

/** How long was played on each of the last days; time in which two games ran counts once. */
export function summarizePlaytime(
  sessions: readonly PlaytimeSession[],
  /** Seconds by day. */
  legacyDays: Readonly<Record<string, number>>,
  now: number,
): PlaytimeSummary {
  const days = lastDays(now);
  const chart = { start: days.at(-CHART_DAYS)!.start, end: days.at(-1)!.end };
  const inChart = overlaps(sessions, chart).map(lengthInSeconds);
  return {
    daily: days.map((day) => {
      const key = dayKey(new Date(day.start));
      const played = unionSeconds(overlaps(sessions, day)) + (legacyDays[key] ?? 0);
      return { day: key, seconds: Math.min(played, lengthInSeconds(day)) };
    }),
    chartDays: CHART_DAYS,
    sessionCount: inChart.length,
    longestSessionSeconds: Math.max(0, ...inChart),
  };
}

/** The local date, such as "2026-01-31". */
function dayKey(date: Date): string {
  const [year, month, day] = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(String);
  return `${year!.padStart(4, '0')}-${month!.padStart(2, '0')}-${day!.padStart(2, '0')}`;
}

/** When a day begins; undefined for a text that names no real date. */
export function startOfDay(key: string): number | undefined {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(key) ?? [];
  const date = new Date(Number(year), Number(month) - 1, Number(day));
  return dayKey(date) === key ? date.getTime() : undefined;
}

/** Oldest first. Where the clocks change, a day has 23 or 25 hours. */
function lastDays(now: number): Span[] {
  const today = new Date(now);
  const midnight = (offset: number): number =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() + offset).getTime();
  return Array.from({ length: SUMMARY_DAYS }, (_, i) => {
    const offset = i + 1 - SUMMARY_DAYS;
    return { start: midnight(offset), end: midnight(offset + 1) };
  });
}

function overlaps(sessions: readonly Span[], span: Span): Span[] {
  return sessions
    .map(({ start, end }) => ({
      start: Math.max(start, span.start),
      end: Math.min(end, span.end),
    }))
    .filter(({ start, end }) => end > start);
}

function unionSeconds(spans: Span[]): number {
  let total = 0;
  let covered = -Infinity;
  for (const { start, end } of spans.sort((a, b) => a.start - b.start)) {
    total += Math.max(0, end - Math.max(start, covered));
    covered = Math.max(covered, end);
  }
  return Math.floor(total / 1000);
}

function lengthInSeconds({ start, end }: Span): number {
  return Math.floor((end - start) / 1000);
}
