/*
 * Checks when a failed file operation is tried again, how often, and how long that may take in
 * total. The system and the pause are passed in, so the rules of Windows apply on any machine and
 * no test really waits.
 */
import { expect, test } from 'vitest';
import { retryWhileHeld, retryWhileHeldSync } from './held-files.ts';

/** Fails as often as said, then works. */
function failing(times: number, code: string): { attempt: () => void; count: () => number } {
  let count = 0;
  const attempt = (): void => {
    if (++count <= times) throw Object.assign(new Error(code), { code });
  };
  return { attempt, count: () => count };
}

// With three failures the fourth attempt works, after waits of 10 + 20 + 40 ms. 99 failures
// outlast all seven waits and the last attempt, eight attempts in all, which add up to 1010 ms.
test.each([
  { name: 'until a scanner lets go', system: 'win32', failures: 3, code: 'EPERM', attempts: 4 },
  { name: 'in vain if a game has it', system: 'win32', failures: 99, code: 'EBUSY', fails: true },
  { name: 'never if it is missing', system: 'win32', failures: 99, code: 'ENOENT', attempts: 1 },
  { name: 'never without the rights', system: 'linux', failures: 99, code: 'EACCES', attempts: 1 },
] as const)('a file is tried again: $name', async ({ system, failures, code, ...expected }) => {
  for (const isAsync of [true, false]) {
    const { attempt, count } = failing(failures, code);
    let waited = 0;
    const patience = { system, pause: (ms: number) => void (waited += ms) };
    let hasFailed = false;
    try {
      if (isAsync) await retryWhileHeld(async () => attempt(), patience);
      else retryWhileHeldSync(attempt, patience);
    } catch {
      hasFailed = true;
    }
    expect(hasFailed).toBe(failures === 99);
    if ('attempts' in expected) expect(count()).toBe(expected.attempts);
    // The whole program stands still for as long.
    expect(waited).toBeLessThan(1500);
  }
});

// The same code is retried above, where the error names no `syscall`. For `open`, only "EBUSY"
// means that the file is held, so "EPERM" must fail at once.
test('nobody waits for a file that the user may not read', () => {
  let attempts = 0;
  const read = (): never => {
    attempts++;
    throw Object.assign(new Error('Refused'), { code: 'EPERM', syscall: 'open' });
  };
  expect(() => retryWhileHeldSync(read, { system: 'win32', pause() {} })).toThrow('Refused');
  expect(attempts).toBe(1);
});
