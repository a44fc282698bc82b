import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { copyToClipboard } from '../../base/clipboard.ts';
import { m } from '../../messages/messages.ts';

/** Copies the full path of a file or folder; `path` is relative to the instance's folder. */
export async function copyPath(instanceId: string, path: string): Promise<void> {
  const fullPath = await api.instances.resolvePath(instanceId, path);
  if (fullPath === null) throw new Error('invalid_path');
  // The error's message is the path: `copyPathWithAlert` shows it, to be copied by hand.
  if (!(await copyToClipboard(fullPath))) throw new Error(fullPath);
}

/** Copies the path and tells the user how it went; `message` is for success. */
export async function copyPathWithAlert(
  instanceId: string,
  path: string,
  message: string,
): Promise<void> {
  try {
    await copyPath(instanceId, path);
    showAlert({ type: 'success', title: m.common_path_copied(), message });
  } catch (error) {
    showAlert({
      type: 'error',
      title: m.common_path_copy_failed(),
      message: errorMessage(error),
    });
  }
}
