import type { Platform } from './platform.ts';

let current: Platform | undefined;

/** The desktop that this process runs on. */
export function getPlatform(): Platform {
  if (!current) throw new Error('The platform is not set');
  return current;
}

/** Called once at start-up; tests set a `RecordingPlatform`. */
export function setPlatform(platform: Platform): void {
  current = platform;
}
