import type { PlatformName } from '../../bridge/records/system.ts';

export type { PlatformName };

const platform: PlatformName =
  process.platform === 'win32' || process.platform === 'darwin' ? process.platform : 'linux';

/** What the running machine is. */
export const platformInfo = {
  platform,
  isWindows: platform === 'win32',
  isMacOS: platform === 'darwin',
  isLinux: platform === 'linux',
} as const;
