/*
 * Checks that a limiter starts tasks in order, fills every place it has, and gets places back even
 * from tasks that fail.
 */
import { expect, test } from 'vitest';
import { createLimiter } from './limiter.ts';

test.each([1, 3])('runs %i tasks at the same time and never more, in their order', async (max) => {
  const limit = createLimiter(max);
  const begun: number[] = [];
  let running = 0;
  let most = 0;
  const run = (task: number) =>
    limit(async () => {
      begun.push(task);
      most = Math.max(most, ++running);
      for (let moment = 0; moment < 10; moment++) await undefined;
      running--;
      if (task % 2) throw new Error('A task that fails makes room too');
    });
  const tasks = Array.from({ length: 50 }, (_, task) => task);
  const ends: Promise<void>[] = [];
  for (const task of tasks) {
    ends.push(run(task));
    // So some come at the very moment in which another one ends.
    await undefined;
  }
  await Promise.allSettled(ends);
  expect([most, begun]).toEqual([max, tasks]);
  // One more task after all have ended: if failed tasks kept their places, it would wait forever.
  await run(50);
});
