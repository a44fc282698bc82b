/*
 * Checks the figures that `playtimeFigures` derives from a summary: the comparison of two weeks,
 * the labels and peak of the chart, and the difference between no record and no play. A helper
 * builds summaries from bare lists of seconds, one number for each day.
 */
import { expect, test } from 'vitest';
import { playtimeFigures } from './playtime-figures.ts';

/** Ends with Saturday, 2026-01-17. */
function summary(seconds: number[], sessionCount = 2) {
  const daily = seconds.map((each, index) => {
    // Fourteen values begin at 17 - 14 + 1 = 4, so they run from 2026-01-04 to 2026-01-17. More
    // than 17 would leave the month.
    const day = String(17 - seconds.length + 1 + index).padStart(2, '0');
    return { day: `2026-01-${day}`, seconds: each };
  });
  return { daily, chartDays: 7, sessionCount, longestSessionSeconds: 0 };
}

const week = (seconds: number) => [seconds, 0, 0, 0, 0, 0, 0];

// The cases sit at the limits: 59 seconds more counts as equal, while 60 more is a change that
// rounds to 0 percent. From 60 to 36,000 seconds would be 59,900 percent and is capped at 999.
test.each<[string, number[], string | undefined, string]>([
  ['twice as much', [...week(1800), ...week(3600)], '+100', ', 30m more than the week before'],
  ['half as much', [...week(3600), ...week(1800)], '-50', ', 30m less than the week before'],
  ['hardly more', [...week(1800), ...week(1859)], undefined, ', about the same as the week before'],
  ['a little more', [...week(36_000), ...week(36_060)], '+0', ', 1m more than the week before'],
  ['far more', [...week(60), ...week(36_000)], '+999', ', 9h 59m more than the week before'],
  ['nothing before', [...week(0), ...week(3600)], undefined, ''],
  ['a short record', [60, 120], undefined, ''],
])('a week is compared with the one before: %s', (_, seconds, expected, comparison) => {
  const { change, subtitle } = playtimeFigures(summary(seconds));
  expect(change && (change.isMore ? '+' : '-') + change.percent).toBe(expected);
  expect(subtitle).toBe(`Last 7 days${comparison}`);
});

test('the chart labels its days, and marks the first of the longest ones', () => {
  const { days, daysPlayed, averageSession, isEmpty } = playtimeFigures(
    summary([...week(9), 0, 600, 0, 0, 600, 300, 0]),
  );
  expect(days.map(({ label }) => label).join(' ')).toBe('Sun Mon Tue Wed Thu Fri Today');
  expect(days.map(({ isPeak }) => isPeak).indexOf(true)).toBe(1);
  expect(days.filter(({ isPeak }) => isPeak)).toHaveLength(1);
  expect(days[5]!.share).toBe(50);
  expect({ daysPlayed, averageSession, isEmpty }).toEqual({
    daysPlayed: 3,
    averageSession: 750,
    isEmpty: false,
  });
});

test('before the summary arrives, the chart doesn’t say that nothing was played', () => {
  // An empty `daily` stands for a summary that hasn't arrived; seven days of 0 seconds are a real
  // record of nothing played.
  const figures = playtimeFigures({ ...summary([]), sessionCount: 0 });
  expect(figures).toMatchObject({ total: 0, isEmpty: false, daysPlayed: 0, averageSession: 0 });
  expect(figures.days).toHaveLength(7);
  expect(playtimeFigures(summary(week(0))).isEmpty).toBe(true);
});
