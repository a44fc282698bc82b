import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { screenshotsDir } from '../records/instance-folders.ts';

/**
 * Pages load screenshots as "quenfall-screenshot://<instance id>/<file name>", and with "?small"
 * after that as thumbnails.
 */
export const SCREENSHOT_SCHEME = 'quenfall-screenshot';

const MIME_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
};

export function screenshotUrl(instanceId: string, name: string): string {
  return `${SCREENSHOT_SCHEME}://${instanceId}/${encodeURIComponent(name)}`;
}

/** Undefined for what isn't the plain name of a picture. */
export function screenshotMimeType(name: string): string | undefined {
  return /[/\\\0]/.test(name) ? undefined : MIME_TYPES[path.extname(name).toLowerCase()];
}

/** Undefined for a name that can't be that of a screenshot. */
export function screenshotPath(
  instance: Pick<InstanceRecord, 'directory'>,
  name: string,
): string | undefined {
  return screenshotMimeType(name) && path.join(screenshotsDir(instance), name);
}
