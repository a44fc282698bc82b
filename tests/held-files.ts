import fs from 'node:fs';
import fsPromises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { vi } from 'vitest';
import { platformInfo } from '../main/base/platform-info.ts';

/**
 * Until `run` has ended, files can't be renamed or deleted, as if another program held them: those
 * whose path matches, or all.
 */
export async function whileFilesAreHeld<T>(run: () => Promise<T>, held = /(?:)/): Promise<T> {
  const spies = (['rename', 'rm', 'unlink'] as const).map((name) => {
    const real = fsPromises[name] as (...paths: unknown[]) => Promise<void>;
    return vi.spyOn(fsPromises, name).mockImplementation(async (...paths: unknown[]) => {
      if (held.test(String(paths[0]))) throw new Error('In use');
      return real(...paths);
    });
  });
  syncBuiltinESMExports();
  try {
    return await run();
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
}

/** As on Windows while a virus scanner looks at each file: the first attempt to use it fails. */
export function whileScannerIsBusy<T>(run: () => T): T {
  const tried = new Set<unknown>();
  const spies = (['copyFileSync', 'readFileSync', 'unlinkSync'] as const).map((name) => {
    const real = fs[name] as (...values: unknown[]) => never;
    return vi.spyOn(fs, name).mockImplementation((...values: unknown[]) => {
      if (tried.has(values[0])) return real(...values);
      tried.add(values[0]);
      throw Object.assign(new Error('In use'), { code: 'EBUSY' });
    });
  });
  const { platform } = platformInfo;
  Object.assign(platformInfo, { platform: 'win32' });
  syncBuiltinESMExports();
  try {
    return run();
  } finally {
    Object.assign(platformInfo, { platform });
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
}
