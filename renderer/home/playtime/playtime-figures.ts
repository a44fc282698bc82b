import type { PlaytimeSummary } from '../../../bridge/records/playtime.ts';
import { toDate } from '../../base/formats/dates.ts';
import { formatSecondsAsMinutes } from '../../base/formats/numbers.ts';
import { m } from '../../messages/messages.ts';

/** Two play times that differ by less than this count as equal. */
const FLAT_SECONDS = 60;
const MAX_PERCENT = 999;

/** In the order of `Date.getDay()`. */
const WEEKDAYS = [
  m.dashboard_weekday_sun,
  m.dashboard_weekday_mon,
  m.dashboard_weekday_tue,
  m.dashboard_weekday_wed,
  m.dashboard_weekday_thu,
  m.dashboard_weekday_fri,
  m.dashboard_weekday_sat,
];

interface DayFigures {
  /** Empty while no summary has arrived. */
  label: string;
  seconds: number;
  /** Whether this day has the most play time. Of several equal days, only the first. */
  isPeak: boolean;
  /** The day's play time in percent of the longest day's. */
  share: number;
}

interface PlaytimeFigures {
  days: DayFigures[];
  total: number;
  /** How `total` compares with the days before. Undefined if both are about equal or one is 0. */
  change?: { isMore: boolean; percent: number };
  subtitle: string;
  daysPlayed: number;
  averageSession: number;
  /** Whether nothing was played. False while no summary has arrived. */
  isEmpty: boolean;
}

/** Returns what the chart shows about the last days. Times are in seconds. */
export function playtimeFigures({
  daily,
  chartDays,
  sessionCount,
}: PlaytimeSummary): PlaytimeFigures {
  const count = Math.max(1, chartDays);
  const shown =
    daily.length > 0 ? daily.slice(-count) : Array.from({ length: count }, () => NO_DAY);
  const total = sum(shown);
  const before = sum(daily.slice(0, -count));
  const change = total - before;
  const peak = Math.max(1, ...shown.map(({ seconds }) => seconds));
  const peakAt = shown.findIndex(({ seconds }) => seconds === peak);
  return {
    days: shown.map(({ day, seconds }, index) => ({
      label: labelOf(day, { isToday: index === shown.length - 1 }),
      seconds,
      isPeak: index === peakAt,
      share: (seconds / peak) * 100,
    })),
    total,
    change:
      before > 0 && total > 0 && !isFlat(change)
        ? {
            isMore: change > 0,
            percent: Math.min(MAX_PERCENT, Math.round((Math.abs(change) / before) * 100)),
          }
        : undefined,
    subtitle: subtitleOf(count, before > 0 ? change : undefined),
    daysPlayed: shown.filter(({ seconds }) => seconds > 0).length,
    averageSession: sessionCount > 0 ? total / sessionCount : 0,
    isEmpty: daily.length > 0 && total === 0,
  };
}

const NO_DAY = { day: '', seconds: 0 };

function sum(days: readonly { seconds: number }[]): number {
  return days.reduce((total, { seconds }) => total + seconds, 0);
}

function isFlat(change: number): boolean {
  return Math.abs(change) < FLAT_SECONDS;
}

function labelOf(day: string, { isToday }: { isToday: boolean }): string {
  if (!day) return '';
  return isToday ? m.dashboard_weekday_today() : WEEKDAYS[toDate(day).getDay()]!();
}

function subtitleOf(days: number, change: number | undefined): string {
  if (change === undefined) return m.dashboard_playtime_window({ days });
  if (isFlat(change)) return m.dashboard_playtime_window_flat({ days });
  const amount = formatSecondsAsMinutes(Math.abs(change));
  return change > 0
    ? m.dashboard_playtime_window_up({ days, amount })
    : m.dashboard_playtime_window_down({ days, amount });
}
