/*
 * Plays several runs of the program in a row: each new `BrowserChoice` stands for one run, and the
 * list file carries failures from one to the next.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { BrowserChoice } from './choice.ts';

test('of two browsers the one that failed last comes last, only this time or also later', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'choice-'));
  const choose = (): BrowserChoice =>
    new BrowserChoice(path.join(folder, 'failed.json'), () => ['/a', '/b']);
  const failures = [
    { failed: '/a', other: '/b', alsoLater: false },
    { failed: '/a', other: '/b', alsoLater: true },
    { failed: '/b', other: '/a', alsoLater: true },
    { failed: '/a', other: '/b', alsoLater: true },
  ];
  for (const { failed, other, alsoLater } of failures) {
    const choice = choose();
    expect(choice.file).toBe(failed);
    expect(choice.passOver(failed, { alsoLater })).toBe(true);
    expect(choice.file).toBe(other);
  }

  // The list is now `/b`, `/a`, so `/b` comes first. Passing it over rewrites the list to `/a`,
  // `/b`. Once `/a` fails too, nothing is left, and the next read of `file` sorts both again.
  const last = choose();
  expect(last.file).toBe('/b');
  expect(last.passOver('/b', { alsoLater: true })).toBe(true);
  expect(last.passOver('/a', { alsoLater: true })).toBe(false);
  expect(last.file).toBe('/a');
  rmSync(folder, { recursive: true });
});
