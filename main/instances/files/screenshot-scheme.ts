import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../base/errors.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { getPlatform } from '../../platform/current.ts';
import type { SchemeResponse } from '../../platform/platform.ts';
import { screenshotsDir } from '../records/instance-folders.ts';
import { getInstanceManager } from '../records/instance-manager.ts';

const log = createLogger('Instances/Screenshots');

/** Pages load screenshots as "quenfall-screenshot://<instance id>/<file name>". */
export const SCREENSHOT_SCHEME = 'quenfall-screenshot';

const FILENAME = /^[\w.() -]+\.(png|jpe?g|webp)$/i;

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
};

const FORBIDDEN: SchemeResponse = { status: 403, body: 'Forbidden' };
const NOT_FOUND: SchemeResponse = { status: 404, body: 'Not found' };

export function handleScreenshotScheme(): void {
  getPlatform().windows.handleScheme(SCREENSHOT_SCHEME, answerScreenshotRequest);
}

export async function answerScreenshotRequest(url: string): Promise<SchemeResponse> {
  try {
    const [, id = '', encodedName = ''] = /^[^:]*:\/\/([^/]*)\/([^?#]*)/.exec(url) ?? [];
    const name = decodeURIComponent(encodedName);
    const type = FILENAME.exec(name)?.[1]?.toLowerCase();
    if (!type) return FORBIDDEN;
    const instance = getInstanceManager().getInstance(id);
    if (!instance) return NOT_FOUND;
    const folder = screenshotsDir(instance);
    const file = path.resolve(folder, name);
    if (!isInsidePath(file, folder)) return FORBIDDEN;
    return {
      status: 200,
      headers: { 'content-type': MIME_TYPES[type]! },
      body: await readFile(file),
    };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return NOT_FOUND;
    log.error(`${SCREENSHOT_SCHEME} handler failed`, error);
    return { status: 500, body: 'Error' };
  }
}
