import path from 'node:path';
import type { CreateShortcutResult, InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { findFreeName } from '../../base/files/free-name.ts';
import { sanitizeFileName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';
import { platformInfo } from '../../base/platform-info.ts';
import { launchInstanceArg } from '../../core/command-line.ts';
import { APP_USER_MODEL_ID } from '../../core/endpoints.ts';
import { writeShortcutIcon } from '../../core/windows/shortcut-icon.ts';
import { getPlatform } from '../../platform/current.ts';

const log = createLogger('Shortcuts');

/** Creates a shortcut that opens the launcher and starts the instance's game. Only for Windows. */
export async function createDesktopShortcut(
  instance: InstanceRecord | null,
  iconPng: Uint8Array | null | undefined,
  { isWindows }: { isWindows: boolean } = platformInfo,
): Promise<CreateShortcutResult> {
  const { app, shell, system } = getPlatform();
  if (!isWindows) return { success: false, error: 'unsupported-platform' };
  if (!app.isPackaged) return { success: false, error: 'dev-mode-disabled' };
  if (!instance) return { success: false, error: 'instance-not-found' };
  const { id, name, icon } = instance;
  try {
    const file = freeShortcutPath(await system.desktopFolder(), sanitizeFileName(name, 'Instance'));
    const { path: iconFile, fellBackToAppIcon } = await writeShortcutIcon(id, iconPng);
    const { file: target, args } = app.executable;
    try {
      await shell.writeShortcut({
        file,
        target,
        args: [...args, launchInstanceArg(id)],
        iconFile,
        description: name,
        appId: APP_USER_MODEL_ID,
      });
    } catch (error) {
      log.error(`Failed to write shortcut link: ${file}`, error);
      return { success: false, error: 'write-failed' };
    }
    log.info(`Created shortcut for instance ${id} at ${file}`);
    return { success: true, path: file, iconFallback: fellBackToAppIcon && Boolean(icon) };
  } catch (error) {
    log.error('Failed to create shortcut:', error);
    return { success: false, error: errorMessage(error) || 'unknown' };
  }
}

function freeShortcutPath(folder: string, name: string): string {
  const free = findFreeName(folder, `${name}.lnk`, (copy) => `${name} (${copy}).lnk`);
  return path.join(folder, free ?? `${name}-${Date.now()}.lnk`);
}
