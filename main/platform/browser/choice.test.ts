import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { BrowserChoice } from './choice.ts';

test('a browser that doesn’t answer comes last from then on, a broken one only this time', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'choice-'));
  const choose = (): BrowserChoice =>
    new BrowserChoice(path.join(folder, 'silent.json'), () => ['/a', '/b']);
  for (const isSilent of [false, true]) {
    const first = choose();
    expect(first.file).toBe('/a');
    expect(first.passOver('/a', { isSilent })).toBe(true);
    expect(first.file).toBe('/b');
  }

  const later = choose();
  expect(later.file).toBe('/b');
  expect(later.passOver('/b', { isSilent: true })).toBe(true);
  expect(later.passOver('/a', { isSilent: true })).toBe(false);
  rmSync(folder, { recursive: true });
});
