import { errorMessage } from '../../bridge/error-message.ts';
import { m } from '../messages/messages.ts';

/** Of work on files. Players don't know the system's word for a full drive. */
export function fileFailureText(error: unknown): string {
  const { code } = Object(error) as { code?: unknown };
  return code === 'ENOSPC' || code === 'EDQUOT' ? m.install_fail_io() : errorMessage(error);
}
