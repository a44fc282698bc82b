/*
 * Asks the bridge to change the data folder, and turns a refusal or a thrown error into one alert.
 * Both ways of failing only set a message, which is shown in a single place at the end; without a
 * message nothing is shown.
 */
import { formatBytes } from '../../../bridge/format-bytes.ts';
import type { DataDirChangeResult } from '../../../bridge/records/storage.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';

/** Restarts the launcher with `folder` as its data folder. If this fails, an alert says why. */
export async function changeDataFolder(folder: string): Promise<void> {
  let message: string | undefined;
  try {
    const answer = await api.dataDir.change(folder);
    if (!answer.success) message = refusalText(answer);
  } catch (error) {
    console.error('The data folder could not be changed:', error);
    message = m.settings_storage_change_error_generic();
  }
  if (message === undefined) return;
  showAlert({ type: 'error', title: m.settings_storage_change_error_title(), message });
}

/**
 * `Extract` leaves only the refusals of the result type, so a success can't be passed in. Each
 * case narrows the type further, which is why the byte counts can be read where space is short.
 */
function refusalText(refusal: Extract<DataDirChangeResult, { success: false }>): string {
  switch (refusal.error) {
    case 'same':
      return m.settings_storage_change_error_same();
    case 'nested':
      return m.settings_storage_change_error_nested();
    case 'busy':
      return m.settings_storage_change_error_busy();
    case 'not-empty':
      return m.settings_storage_change_error_not_empty();
    case 'unreadable-name':
      return m.settings_storage_change_error_unreadable_name();
    case 'not-writable':
      return m.settings_storage_change_error_not_writable();
    case 'insufficient-space':
      return m.settings_storage_change_error_space({
        needed: formatBytes(refusal.requiredBytes),
        free: formatBytes(refusal.freeBytes),
      });
    // Also gives a text to a code that has no case here.
    default:
      return m.settings_storage_change_error_generic();
  }
}
