/*
 * Pins some greetings to fixed times, then goes through a year to find a text that is missing.
 */
import { expect, test } from 'vitest';
import { dailyGreeting } from './daily-greeting.ts';

// Times without a zone are read as local time, so the rows hold in every time zone.
test.each([
  ['2026-01-05T09:30', 'Achievement unlocked: woke up,', 'Punch tree. Get wood. Repeat'],
  ['2025-12-31T23:30', 'Touch grass? At this hour,', 'Sleep is just a debuff'],
  ['2026-01-01T00:30', 'Who needs sleep anyway,', undefined],
])('at %s the player reads "%s"', (time, greeting, subtitle) => {
  const said = dailyGreeting(new Date(time));
  expect(said.greeting).toBe(greeting);
  if (subtitle) expect(said.subtitle).toBe(subtitle);
});

test('every hour of a year has its texts', () => {
  const said = new Set<string>();
  for (let hour = 0; hour < 365 * 24; hour++) {
    // Hours beyond 23 carry over into the following days.
    const { greeting, subtitle } = dailyGreeting(new Date(2026, 0, 1, hour));
    said.add(greeting).add(subtitle);
  }
  // A result that still looks like a message key counts as a missing text.
  expect([...said].filter((text) => text.startsWith('dashboard_'))).toEqual([]);
  expect(said).toContain('Happy Sunday,');
});
