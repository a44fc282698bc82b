/*
 * Sorts the running system into three names once, at load; anything but Windows and macOS counts
 * as `linux`.
 */
import type { PlatformName } from '../../bridge/records/system.ts';

export type { PlatformName };

const platform: PlatformName =
  process.platform === 'win32' || process.platform === 'darwin' ? process.platform : 'linux';

export const platformInfo = {
  platform,
  isWindows: platform === 'win32',
  isMacOS: platform === 'darwin',
  isLinux: platform === 'linux',
} as const;
