/*
 * Checks the functions that turn sizes, counts, times, dates and names into short or searchable
 * texts. Relative times are measured from one fixed instant, so the results don't depend on the
 * clock. The locale and the speed unit live in stores that outlast a single test, which is why
 * both are reset after each one.
 */
import { afterEach, expect, test } from 'vitest';
import { formatBytes } from '../../../bridge/format-bytes.ts';
import { localeStore } from '../../messages/locale.svelte.ts';
import { loadTranslations } from '../../messages/translations.ts';
import { formatDaysAgo, formatRelativeTime, formatShortDate, toDate } from './dates.ts';
import { clampPercent, formatCompactCount, formatMinutes, formatSpeed } from './numbers.ts';
import { speedFormatStore } from './speed-format-store.svelte.ts';
import { searchable, stripVersionPrefix } from './texts.ts';

const NOW = Date.parse('2026-06-15T12:00:00Z');
/**
 * A negative number gives a time after `NOW`: -10 is ten seconds ahead.
 */
const before = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();
const DAY = 86_400;

afterEach(() => {
  localeStore.setLocale('en');
  speedFormatStore.setFormat('bytes');
});

// 15,320 / 1000 is 15.32, cut to "15.3K". 125 minutes are 2 whole hours with 5 left over. The "v"
// of "vanilla" stays because no digit follows it.
test.each([
  [formatBytes(999_999), '1000 KB'],
  [formatBytes(1_250_000), '1.3 MB'],
  [formatBytes(2e12), '2.0 TB'],
  [formatCompactCount(999), '999'],
  [formatCompactCount(15_320), '15.3K'],
  [formatCompactCount(undefined), '0'],
  [formatMinutes(-5), '0m'],
  [formatMinutes(60), '1h'],
  [formatMinutes(125), '2h 5m'],
  [clampPercent(Number.NaN), 0],
  [clampPercent(150), 100],
  [stripVersionPrefix('V1.2'), '1.2'],
  [stripVersionPrefix('vanilla'), 'vanilla'],
])('a short form: %s', (actual, expected) => expect(actual).toBe(expected));

// 125,000 bytes are exactly 1,000,000 bits, which just reaches the limit for "Mbps".
test('speeds follow the chosen unit', () => {
  expect(formatSpeed(125_000)).toBe('125 KB/s');
  speedFormatStore.setFormat('bits');
  expect(formatSpeed(125_000)).toBe('1.0 Mbps');
});

// 3599 seconds are 59.98 minutes, which round to 60 without moving on to hours.
test.each([
  [-10, 'now'],
  [60, '1 minute ago'],
  [3599, '60 minutes ago'],
  [DAY, 'yesterday'],
  [40 * DAY, 'last month'],
])('%i seconds ago reads as "%s"', (seconds, expected) => {
  expect(formatRelativeTime(before(seconds), NOW)).toBe(expected);
});

// Days are spans of 24 hours, not calendar days: one second less than a day before noon is still
// "Today".
test.each([
  [DAY - 1, 'Today'],
  [6 * DAY, '6 days ago'],
  [8 * DAY, '1 week ago'],
  [29 * DAY, '4 weeks ago'],
  [30 * DAY, '5/16/2026'],
])('%i seconds ago was "%s"', (seconds, expected) => {
  expect(formatDaysAgo(before(seconds), NOW)).toBe(expected);
});

// JavaScript reads a date without a time as midnight UTC, so the last check needs `toDate` to take
// it as local midnight.
test('dates speak the language of the interface, and a text that is no date shows nothing', async () => {
  await loadTranslations('pl');
  localeStore.setLocale('pl');
  expect(formatShortDate(new Date(NOW))).toBe('15 cze 2026');
  expect(formatRelativeTime(before(DAY), NOW)).toBe('wczoraj');
  expect(formatShortDate('soon')).toBe('');
  // Whatever the time zone.
  expect(toDate('2026-06-15').getHours()).toBe(0);
});

// Both sides pass through `searchable`, so only their agreement counts. "Ł" and "ẞ" don't split
// into letter and accent: they are put in lower case first, then replaced from a table.
test.each([
  ['İstanbul', 'istanbul'],
  ['Cafe\u0301', 'CAFÉ'],
  ['Żubr', 'zubr'],
  ['Łódź', 'lodz'],
  ['Sky Island', 'sky island '],
  ['GROẞE SMØRREBRØD', 'grosse smorrebrod'],
])('%s is found by "%s"', (text, query) => {
  expect(searchable(text)).toBe(searchable(query));
});
