import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { ShareLogResult } from '../../../bridge/records/crash.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { SuccessResult } from '../../../bridge/records/success-result.ts';
import { errorMessage } from '../../base/errors.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { getPlatform } from '../../platform/current.ts';
import { InstanceDirectoryWatcher } from '../files/directory-watcher.ts';
import { crashReportsDir } from '../records/instance-folders.ts';
import { accountSnapshots, redactSensitive } from '../sharing/redaction.ts';
import { shareRedacted } from '../sharing/share-log.ts';

const log = createLogger('Game/Crash');

const CRASH_REPORT_NAME = /^crash-.*\.txt$/i;
/** Number of characters that pages get of a crash report. The rest is cut off. */
const MAX_CONTENT_LENGTH = 524_288;

export const getCrashWatcher = service(
  () =>
    new InstanceDirectoryWatcher({
      scope: 'Game/Crash',
      resolveDir: crashReportsDir,
      fileFilter: CRASH_REPORT_NAME,
      snapshotExisting: true,
      debounceMs: 3000,
      onFile: emitCrashReport,
    }),
);

/**
 * Shows a crash report in the windows, without what identifies the player; returns whether it did.
 * The folder in `file` is ignored: the game may print another path to the report.
 */
export async function emitCrashReport(instance: InstanceRecord, file: string): Promise<boolean> {
  const filename = path.basename(file);
  if (!CRASH_REPORT_NAME.test(filename)) {
    log.debug(`Ignoring non-crash filename: ${filename}`);
    return false;
  }
  const fullPath = path.join(crashReportsDir(instance), filename);
  let text: string;
  try {
    text = await readFile(fullPath, 'utf8');
  } catch (error) {
    log.warn(`Failed to read ${fullPath}:`, error);
    return false;
  }
  log.info(`Emitting crash for ${instance.id}: ${filename}`);
  broadcastToWindows('crash:report-detected', {
    instanceId: instance.id,
    instanceName: instance.name,
    filename,
    fullPath,
    detectedAt: Date.now(),
    content: shortened(redactSensitive(text, accountSnapshots())),
  });
  return true;
}

/** Opens a crash report in the system's own program. */
export async function openCrashReport(
  instance: InstanceRecord,
  filename: string,
): Promise<SuccessResult> {
  const file = crashReportPath(instance, filename);
  if (!file) return { success: false, error: 'Invalid crash report path' };
  try {
    await getPlatform().shell.openPath(file);
    return { success: true };
  } catch (error) {
    return { success: false, error: errorMessage(error) || 'Failed to open crash report' };
  }
}

/** Puts a crash report on the public paste service, without what identifies the player. */
export async function shareCrashReport(
  instance: InstanceRecord,
  filename: string,
): Promise<ShareLogResult> {
  const file = crashReportPath(instance, filename);
  let text = '';
  try {
    if (file) text = await readFile(file, 'utf8');
  } catch (error) {
    log.warn(`Failed to read ${file}:`, error);
  }
  if (text === '') return { success: false, error: 'not_found' };
  return shareRedacted(text, `${instance.id}/${filename}`);
}

/** Undefined for a name that leads out of the folder of crash reports, such as "..". */
function crashReportPath(instance: InstanceRecord, filename: string): string | undefined {
  const folder = crashReportsDir(instance);
  const file = path.resolve(folder, path.basename(filename));
  if (isInsidePath(file, folder)) return file;
  log.warn(`Ignoring crash path outside crash-reports dir: ${file}`);
  return undefined;
}

function shortened(text: string): string {
  const excess = text.length - MAX_CONTENT_LENGTH;
  if (excess <= 0) return text;
  return `${text.slice(0, MAX_CONTENT_LENGTH)}\n\n[... truncated ${excess} chars]`;
}
