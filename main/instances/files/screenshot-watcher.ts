/*
 * Tells the windows about PNG files that appear in the screenshots folder of a watched instance.
 * The directory watcher finds the files and hands each to the callback, which adds size, time and
 * address and broadcasts the result. Nothing happens until a caller starts a watch for an
 * instance.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { screenshotsDir } from '../records/instance-folders.ts';
import { InstanceDirectoryWatcher } from './directory-watcher.ts';
import { screenshotUrl } from './screenshot-names.ts';

const log = createLogger('Game/Screenshot');

/** Follows the screenshots that are taken in running games. */
export const getScreenshotWatcher = service(
  () =>
    new InstanceDirectoryWatcher({
      scope: 'Game/Screenshot',
      resolveDir: screenshotsDir,
      fileFilter: /\.png$/i,
      onFile: emitScreenshotAdded,
    }),
);

async function emitScreenshotAdded(instance: InstanceRecord, file: string): Promise<void> {
  const name = path.basename(file);
  let stats;
  try {
    // The file may be gone again by now. Without its size and time there is nothing to announce,
    // so it is dropped with a debug line.
    stats = await stat(file);
  } catch (error) {
    log.debug(`Failed to stat new screenshot ${file}:`, error);
    return;
  }
  log.info(`New screenshot for ${instance.id}: ${name}`);
  broadcastToWindows('instances:screenshot-added', {
    instanceId: instance.id,
    name,
    size: stats.size,
    modifiedAt: stats.mtime.toISOString(),
    url: screenshotUrl(instance.id, name),
  });
}
