import { errorMessage } from '../../bridge/error-message.ts';
import { m } from '../messages/messages.ts';

/**
 * Of work on files. Players don't know the words of the system and of the back end. `folder`: of the
 * instance that may have lost it.
 */
export function fileFailureText(error: unknown, folder = ''): string {
  const { code } = Object(error) as { code?: unknown };
  if (errorMessage(error) === 'instance_running') return m.mods_switch_running();
  if (code === 'INSTANCE_FOLDER_MISSING') return m.launch_error_folder_missing({ folder });
  return code === 'ENOSPC' || code === 'EDQUOT' ? m.install_fail_io() : errorMessage(error);
}
