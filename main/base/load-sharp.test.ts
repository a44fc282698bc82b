/*
 * Checks that a processor without SSE4.2 is turned down before sharp is loaded, using a made-up
 * flags file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { loadSharp } from './load-sharp.ts';

test.runIf(process.platform === 'linux' && process.arch === 'x64')(
  'sharp is not loaded where the processor would end the process',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'load-sharp-'));
    const file = path.join(folder, 'cpuinfo');
    try {
      // The file doesn't exist yet: unknown processor flags don't keep sharp from loading.
      expect(await loadSharp(file)).toBeTypeOf('function');
      writeFileSync(file, 'flags\t\t: fpu sse sse2 ssse3 sse4_1 lm\n');
      await expect(loadSharp(file)).rejects.toThrow('SSE4.2');
    } finally {
      rmSync(folder, { recursive: true });
    }
  },
);
