import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';

/** The instance's own folder, or one in it, in the system's file manager. Tells of a failure. */
export async function openInstanceFolder(instanceId: string, path = ''): Promise<void> {
  const failed = (message: string) =>
    showAlert({ type: 'error', title: m.instance_open_folder_failed(), message });
  try {
    const answer = await api.instances.openDirectory(instanceId, path);
    if (!answer.success) failed(answer.error);
  } catch (error) {
    console.error('Failed to open folder:', error);
    failed(errorMessage(error));
  }
}
