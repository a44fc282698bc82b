/*
 * Checks that a relative time read inside an effect is written anew as the clock moves on.
 */
import { flushSync } from 'svelte';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { formatDaysAgo, formatRelativeTime } from './dates.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([formatDaysAgo, formatRelativeTime])('%o goes on while it is on screen', (format) => {
  const played = new Date().toISOString();
  let shown = '';
  // The root lets an effect run outside a component, and `end` stops it.
  const end = $effect.root(() => {
    $effect(() => void (shown = format(played)));
  });
  flushSync();
  vi.advanceTimersByTime(86_400_000);
  flushSync();
  expect(shown).toMatch(/^yesterday$/i);
  end();
});
