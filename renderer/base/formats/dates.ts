import { localeStore } from '../../messages/locale.svelte.ts';
import { m } from '../../messages/messages.ts';
import { createClock } from '../clock.ts';

const DAY_MS = 86_400_000;

/** Units of relative times with their lengths in seconds, the longest first. */
const UNITS = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** Refreshes the relative times on screen, while there are any. */
export const relativeTimeClock = createClock(30_000);

/** "5 minutes ago"; a time in the future counts as now. Empty for a text that is no date. */
export function formatRelativeTime(date: Date | string, now = relativeTimeClock.now): string {
  const seconds = Math.min(0, Math.round((toDate(date).getTime() - now) / 1000));
  if (Number.isNaN(seconds)) return '';
  const [unit, length] = UNITS.find(([, size]) => -seconds >= size) ?? ['second', 1];
  return relativeFormat(localeStore.current).format(Math.round(seconds / length), unit);
}

/** "Today", "3 days ago", "2 weeks ago", then a date. Counts periods of 24 hours. */
export function formatDaysAgo(
  date: string | null | undefined,
  now = relativeTimeClock.now,
): string {
  if (!date) return m.game_card_never();
  const days = Math.max(0, Math.floor((now - toDate(date).getTime()) / DAY_MS));
  if (Number.isNaN(days)) return m.game_card_never();
  if (days === 0) return m.date_today();
  if (days === 1) return m.date_yesterday();
  if (days < 7) return m.date_days_ago({ days });
  if (days < 14) return m.date_week_ago();
  if (days < 30) return m.date_weeks_ago({ weeks: Math.floor(days / 7) });
  return plainFormat(localeStore.current).format(toDate(date));
}

/** "Mar 5, 2026". Empty for a text that is no date. */
export function formatShortDate(date: Date | string): string {
  const value = toDate(date);
  if (Number.isNaN(value.getTime())) return '';
  return shortFormat(localeStore.current).format(value);
}

/** A date without a time means that day in the local time zone, not in UTC. */
export function toDate(date: Date | string): Date {
  const isDay = typeof date === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(date);
  return new Date(isDay ? `${date}T00:00` : date);
}

const relativeFormat = perLocale(
  (locale) => new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }),
);

const plainFormat = perLocale((locale) => new Intl.DateTimeFormat(locale));

const shortFormat = perLocale(
  (locale) => new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric', year: 'numeric' }),
);

/** Keeps the formatter of each language: making one is slow, and lists format many dates. */
function perLocale<Format>(make: (locale: string) => Format): (locale: string) => Format {
  const made = new Map<string, Format>();
  return (locale) => {
    const format = made.get(locale) ?? make(locale);
    made.set(locale, format);
    return format;
  };
}
