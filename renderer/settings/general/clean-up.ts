/*
 * Runs two clean-up actions through `api` and shows the outcome of each in an alert. A refusal
 * comes back as an answer without `success`, a broken call as an exception; both become an error
 * alert instead of reaching the caller.
 */
import { formatBytes } from '../../../bridge/format-bytes.ts';
import { avatarCache } from '../../accounts/skins/avatar-cache.svelte.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';

/** Forgets which worlds and servers were played, and says how that went. */
export async function clearQuickplayData(): Promise<void> {
  try {
    const answer = await api.quickplay.clearAllData();
    if (answer.success) showSuccess(m.settings_general_clear_success());
    else showError(`${m.settings_general_clear_error()}: ${answer.error || 'Unknown error'}`);
  } catch (error) {
    console.error('Failed to clear quickplay data:', error);
    showError(m.settings_general_clear_error());
  }
}

/** Deletes what can be downloaded again, and says how much room that made. */
export async function clearCachedData(): Promise<void> {
  try {
    const answer = await api.storage.clearCache();
    if (!answer.success) {
      // The reason goes into the details, apart from the translated message.
      showError(m.settings_general_clear_cache_error(), answer.error);
      return;
    }
    // Comes only after a success: a refusal has returned by now and leaves the avatars in memory
    // as they were.
    avatarCache.clear();
    const size = formatBytes(answer.freedBytes);
    showSuccess(m.settings_general_clear_cache_done({ size }));
  } catch (error) {
    console.error('Failed to clear the cached data:', error);
    showError(m.settings_general_clear_cache_error());
  }
}

function showSuccess(message: string): void {
  showAlert({ type: 'success', title: 'Success', message });
}

function showError(message: string, details?: string): void {
  showAlert({ type: 'error', title: 'Error', message, details });
}
