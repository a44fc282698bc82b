import { errorMessage } from '../../bridge/error-message.ts';
import { m } from '../messages/messages.ts';

/**
 * Tells players why work on files failed, in plain words where the reason is known. `folder` is the
 * path of the instance's folder, for the text that says that this folder is gone.
 */
export function fileFailureText(error: unknown, folder = ''): string {
  const { code } = Object(error) as { code?: unknown };
  if (errorMessage(error) === 'instance_running') return m.mods_switch_running();
  if (code === 'INSTANCE_FOLDER_MISSING') return m.launch_error_folder_missing({ folder });
  return code === 'ENOSPC' || code === 'EDQUOT' ? m.install_fail_io() : errorMessage(error);
}
