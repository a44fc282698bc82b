/*
 * Answers requests for screenshot addresses with the picture's bytes. The address is split into
 * instance id and file name, the name is checked, the instance manager supplies the folder, and
 * the file is read and, for thumbnails, scaled down. Failures become a status instead of a
 * rejection.
 */
import { readFile, stat } from 'node:fs/promises';
import { errorCode } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { downscaleImage } from '../../content/icons/downscale-image.ts';
import { getPlatform } from '../../platform/current.ts';
import { MAX_RESPONSE_BYTES, type SchemeResponse } from '../../platform/platform.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { SCREENSHOT_SCHEME, screenshotMimeType, screenshotPath } from './screenshot-names.ts';

const log = createLogger('Instances/Screenshots');

const FORBIDDEN: SchemeResponse = { status: 403, body: 'Forbidden' };
const NOT_FOUND: SchemeResponse = { status: 404, body: 'Not found' };
const TOO_LARGE: SchemeResponse = { status: 413, body: 'Too large' };

/** In pixels: as wide as a tile of the gallery on a screen whose scale is 200%. */
const SMALL_WIDTH = 800;

export function handleScreenshotScheme(): void {
  getPlatform().windows.handleScheme(SCREENSHOT_SCHEME, answerScreenshotRequest);
}

async function answerScreenshotRequest(url: string): Promise<SchemeResponse> {
  try {
    const [, id = '', encodedName = ''] = /^[^:]*:\/\/([^/]*)\/([^?#]*)/.exec(url) ?? [];
    // Decoded before the check, so that "%2F" is seen as a slash and refused.
    const name = decodeURIComponent(encodedName);
    const type = screenshotMimeType(name);
    if (!type) return FORBIDDEN;
    const instance = getInstanceManager().getInstance(id);
    const file = instance && screenshotPath(instance, name);
    if (!file) return NOT_FOUND;
    // Checked before reading, so that a huge file isn't loaded. The limit holds for the original
    // even if only a thumbnail is wanted.
    if ((await stat(file)).size > MAX_RESPONSE_BYTES) return TOO_LARGE;
    const picture = await readFile(file);
    const body = url.includes('?small') ? await scaleDown(picture) : picture;
    return { status: 200, headers: { 'content-type': type }, body };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return NOT_FOUND;
    log.error(`${SCREENSHOT_SCHEME} handler failed`, error);
    return { status: 500, body: 'Error' };
  }
}

/** Returns the picture itself if it can't be scaled: the page may still be able to show it. */
async function scaleDown(picture: Buffer): Promise<Buffer> {
  return (await downscaleImage(picture, SMALL_WIDTH)) ?? picture;
}
