/*
 * Turns the code of a failed launch into a message for the player. A code without a text here
 * gives undefined, and the game store then falls back to the back end's own error or a generic
 * message.
 */
import type { LaunchErrorCode } from '../../../bridge/records/game.ts';
import { m } from '../../messages/messages.ts';

const TEXTS: Partial<Record<LaunchErrorCode, () => string>> = {
  INSTALL_IN_PROGRESS: m.install_fail_busy,
  COPY_BROKEN_OFF: m.launch_error_copy_broken_off,
  FOLDER_UNREADABLE: m.launch_error_folder_unreadable,
  ROSETTA_MISSING: m.launch_error_rosetta,
  LAUNCH_BLOCKED: m.launch_error_blocked,
  LAUNCH_FILES_BROKEN: m.launch_error_files_broken,
  LAUNCH_NO_SPACE: m.launch_error_no_space,
  LAUNCH_RESOURCES: m.launch_error_resources,
  VERSION_NOT_RESOLVED: m.launch_error_version_lost,
  DOWNLOAD_UNRECOVERABLE: m.launch_error_version_lost,
  MALICIOUS_MOD: m.launch_error_malicious_mod,
  LAUNCH_FAILED: m.launch_error_generic,
};

/** Undefined if the back end's own text says more. `folder` is the instance's folder. */
export function launchErrorMessage(
  code: LaunchErrorCode | undefined,
  folder = '',
): string | undefined {
  // Kept out of `TEXTS`, whose functions are called without arguments, because this message needs
  // the folder.
  if (code === 'INSTANCE_FOLDER_MISSING') return m.launch_error_folder_missing({ folder });
  return code && TEXTS[code]?.();
}
