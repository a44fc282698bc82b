import { m } from '../../messages/messages.ts';
import { api } from '../api.ts';
import { toastFailure, toastStore } from '../toasts/toast-store.svelte.ts';

/** Tells the user when settings can't be stored. Returns the function that stops listening. */
export function watchUnsavedSettings(): () => void {
  let toast = '';
  return api.settings.onUnsaved(() => {
    toastStore.dismiss(toast);
    toast = toastFailure(m.settings_unsaved_title(), m.settings_unsaved_body());
  });
}
