/*
 * Lists an instance's screenshots, puts one on the clipboard or saves one elsewhere. The list
 * holds an address for each picture, not its bytes. Copying and saving take a name from the page,
 * which `screenshotPath` has to turn into a path before anything is read. Expected failures are
 * returned as results and logged, so the page can tell a bad name, an unreadable picture and a
 * closed dialog apart.
 */
import { copyFile, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import type {
  SaveScreenshotResult,
  ScreenshotEntry,
} from '../../../bridge/records/instance-files.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { loadSharp } from '../../base/load-sharp.ts';
import { createLogger } from '../../base/log.ts';
import { sniffImageMimeType } from '../../content/icons/image-format.ts';
import { getPlatform } from '../../platform/current.ts';
import type { PlatformWindow } from '../../platform/platform.ts';
import { screenshotsDir } from '../records/instance-folders.ts';
import { screenshotMimeType, screenshotPath, screenshotUrl } from './screenshot-names.ts';

const log = createLogger('Instances/Screenshots');

const INVALID_PATH = { success: false, error: 'invalid_path' } as const;

/** The newest first. */
export async function listScreenshots(instance: InstanceRecord): Promise<ScreenshotEntry[]> {
  const folder = screenshotsDir(instance);
  try {
    const files = await entriesOf(folder);
    // The ending decides what counts as a picture; the content isn't read here, so a damaged file
    // is listed as well.
    const screenshots = await Promise.all(
      files
        .filter((file) => file.isFile() && screenshotMimeType(file.name))
        .map(({ name }) => describeScreenshot(instance, name)),
    );
    // Files that vanished since the folder was read are dropped before sorting, as they have no
    // date.
    return screenshots
      .filter((screenshot) => screenshot !== undefined)
      .sort((a, b) => Date.parse(b.modifiedAt) - Date.parse(a.modifiedAt));
  } catch (error) {
    // There is no such folder before the first screenshot, so this case isn't logged.
    if (errorCode(error) !== 'ENOENT') log.error('Failed to list screenshots:', error);
    return [];
  }
}

/** Puts the picture on the clipboard. */
export async function copyScreenshot(
  instance: InstanceRecord,
  name: string,
): Promise<SuccessResult> {
  const file = screenshotPath(instance, name);
  if (!file) return INVALID_PATH;
  let png: Buffer;
  // Reading has its own `try`, so a damaged picture gives 'read_failed' and isn't mistaken for a
  // failure of the clipboard.
  try {
    png = await readAsPng(file);
  } catch (error) {
    log.error(`Failed to read ${file}:`, error);
    return { success: false, error: 'read_failed' };
  }
  try {
    await getPlatform().shell.writeClipboardImage(png);
    return { success: true };
  } catch (error) {
    log.error('Failed to copy screenshot to clipboard:', error);
    return { success: false, error: errorMessage(error) };
  }
}

/** Copies a screenshot to a place that the player chooses in a dialog. */
export async function saveScreenshotAs(
  instance: InstanceRecord,
  name: string,
  window: PlatformWindow,
): Promise<SaveScreenshotResult> {
  const file = screenshotPath(instance, name);
  // The dialog isn't opened for a name that leads out of the folder.
  if (!file) return INVALID_PATH;
  try {
    const { dialogs } = getPlatform();
    const target = await dialogs.save({ title: 'Save Screenshot', defaultPath: name }, window);
    // Closing the dialog is no failure, so there is `canceled` in place of an error.
    if (!target) return { success: false, canceled: true };
    // Copies the file unchanged: a JPEG saved as 'saved.png' stays a JPEG.
    await copyFile(file, target);
    return { success: true };
  } catch (error) {
    log.error('Failed to save screenshot:', error);
    return { success: false, error: errorMessage(error) };
  }
}

/** Undefined for a screenshot that was deleted just now. */
async function describeScreenshot(
  instance: InstanceRecord,
  name: string,
): Promise<ScreenshotEntry | undefined> {
  // Catching the error for each file keeps one missing file from emptying the whole list.
  try {
    const { size, mtime } = await stat(path.join(screenshotsDir(instance), name));
    return {
      name,
      size,
      modifiedAt: mtime.toISOString(),
      url: screenshotUrl(instance.id, name),
    };
  } catch {
    return undefined;
  }
}

/** Returns a picture as PNG, the only format that every clipboard takes. */
async function readAsPng(file: string): Promise<Buffer> {
  const bytes = await readFile(file);
  // Goes by the bytes, not the ending, so a JPEG named '.png' is still converted. A PNG is passed
  // on without decoding it, even if it is damaged further on.
  if (sniffImageMimeType(bytes) === 'image/png') return bytes;
  // Loaded only when a picture has to be converted.
  const sharp = await loadSharp();
  return sharp(bytes).png().toBuffer();
}
