import { errorMessage } from '../../../bridge/error-message.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';
import { instancesStore } from './instances-store.svelte.ts';

const opened = new Set<string>();

/** Opens the instance's folder, or the one at `path` in it, in the file manager. Shows failures. */
export async function openInstanceFolder(instanceId: string, path = ''): Promise<void> {
  opened.add(instanceId);
  const failed = (error: string) => {
    const message = folderFailureText(instanceId, error);
    showAlert({ type: 'error', title: m.instance_open_folder_failed(), message });
  };
  try {
    const answer = await api.instances.openDirectory(instanceId, path);
    if (!answer.success) failed(answer.error);
  } catch (error) {
    console.error('Failed to open folder:', error);
    failed(errorMessage(error));
  }
}

/** Whether the launcher has opened the folder: the player may have put files into it. */
export function wasFolderOpened(instanceId: string): boolean {
  return opened.has(instanceId);
}

/** Turns the back end's error about an instance's folder into words for the player. */
export function folderFailureText(instanceId: string, error: string): string {
  if (error !== 'folder_missing') return error;
  const folder = instancesStore.getById(instanceId)?.directory ?? '';
  return m.launch_error_folder_missing({ folder });
}
