/*
 * Checks the choice of the event to show, its countdown and the search for its server, with the
 * time passed in as a number instead of read from the clock.
 */
import { expect, test } from 'vitest';
import {
  currentEvent,
  DASHBOARD_EVENTS,
  formatCountdown,
  serverOfEvent,
  type DashboardEvent,
} from './dashboard-events.ts';

const START = '2026-04-01T00:00:00.000Z';
const END = '2026-04-08T13:00:00.000Z';
/**
 * Everything not given comes from the first built-in event, including its priority of 100. `START`
 * and `END` have to match its dates.
 */
const event = (fields: Partial<DashboardEvent>) => ({ ...DASHBOARD_EVENTS[0]!, ...fields });

// Both limits belong to the event; one millisecond outside them hides it. Unreadable dates become
// NaN, with which every comparison is false, so they limit nothing.
test.each<[string, Partial<DashboardEvent>, string, boolean]>([
  ['at its first moment', {}, START, true],
  ['at its last moment', {}, END, true],
  ['before', {}, '2026-03-31T23:59:59.999Z', false],
  ['after', {}, '2026-04-08T13:00:00.001Z', false],
  ['switched off', { active: false }, START, false],
  ['without readable dates', { startsAt: 'soon', endsAt: undefined }, '2030-01-01', true],
])('an event is shown or not: %s', (_, fields, now, isShown) => {
  expect(currentEvent([event(fields)], Date.parse(now)) !== undefined).toBe(isShown);
});

test('the most important event is shown, and of equal ones the first', () => {
  const events = [
    event({ id: 'small', priority: 1 }),
    event({ id: 'first' }),
    event({ id: 'second' }),
  ];
  expect(currentEvent(events, Date.parse(START))?.id).toBe('first');
});

// 3,723 whole seconds are 1 hour, 2 minutes and 3 seconds; the remaining 900 milliseconds are
// dropped. Hours don't roll over into days.
test.each([
  [3_723_900, '01:02:03'],
  [360_000_000, '100:00:00'],
])('%i milliseconds read %s', (left, text) => expect(formatCountdown(left)).toBe(text));

test('the server of an event is found by its address, and only else by its name', () => {
  const byName = { name: 'The Arena Masters', address: 'masters.example' };
  const byAddress = { name: 'Blocks', address: 'Arena.Example.org' };
  const wanted = event({ serverAddress: 'arena.example.org' });
  // The name also matches, through "arena", and stands first in the list, yet the exact address
  // wins regardless of its case.
  expect(serverOfEvent(wanted, [byName, byAddress])).toBe(byAddress);
  expect(serverOfEvent(wanted, [byName])).toBe(byName);
  expect(serverOfEvent(event({ serverAddress: undefined }), [byName])).toBeUndefined();
});
