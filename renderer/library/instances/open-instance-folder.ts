import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';

/** In the system's file manager. A failure is shown to the user here. */
export async function openInstanceFolder(instanceId: string): Promise<void> {
  const failed = (message: string) =>
    showAlert({ type: 'error', title: m.instance_open_folder_failed(), message });
  try {
    const answer = await api.instances.openDirectory(instanceId);
    if (!answer.success) failed(answer.error);
  } catch (error) {
    console.error('Failed to open folder:', error);
    failed(errorMessage(error));
  }
}
