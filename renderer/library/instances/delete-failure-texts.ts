import type { InstanceFailure } from '../../../bridge/records/instances.ts';
import { m } from '../../messages/messages.ts';

/** `error` is the back end's own text, or empty. */
type Failure = InstanceFailure & { error: string };

export function deleteFailureText({ code, error, linkedFrom }: Failure): string {
  if (code === 'IO_ERROR') return m.delete_failed_io();
  if (code === 'INSTANCE_NOT_FOUND') return m.delete_failed_not_found();
  if (code === 'GAME_RUNNING') return m.delete_game_running();
  if (linkedFrom) return m.delete_failed_linked({ name: linkedFrom });
  return error || m.delete_failed();
}

/** For default instances: only their files are deleted, and they stay in the library. */
export function purgeFailureText({ code, error, linkedFrom }: Failure): string {
  if (code === 'IO_ERROR') return m.delete_default_failed_io();
  if (code === 'INSTANCE_NOT_FOUND') return m.delete_failed_not_found();
  if (code === 'GAME_RUNNING') return m.delete_game_running();
  if (code === 'INSTALL_IN_PROGRESS') return m.delete_default_failed_installing();
  if (linkedFrom) return m.delete_failed_linked({ name: linkedFrom });
  return error || m.delete_default_failed();
}
