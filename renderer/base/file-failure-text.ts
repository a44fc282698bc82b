import { errorMessage } from '../../bridge/error-message.ts';
import { m } from '../messages/messages.ts';

/**
 * Tells players why work on files failed, in plain words where the reason is known. `folder` is the
 * instance's folder: the text names it when it is missing.
 */
export function fileFailureText(error: unknown, folder = ''): string {
  const { code } = Object(error) as { code?: unknown };
  if (errorMessage(error) === 'instance_running') return m.mods_switch_running();
  if (code === 'INSTANCE_FOLDER_MISSING') return m.launch_error_folder_missing({ folder });
  return code === 'ENOSPC' || code === 'EDQUOT' ? m.install_fail_io() : errorMessage(error);
}
