import { m } from '../../messages/messages.ts';
import { api } from '../api.ts';
import { toastStore } from '../toasts/toast-store.svelte.ts';

/** Tells the user when changed settings don't reach the disk. Returns the function that ends it. */
export function watchUnsavedSettings(): () => void {
  let toast = '';
  return api.settings.onUnsaved(() => {
    toastStore.dismiss(toast);
    toast = toastStore.push({
      icon: 'alert-triangle',
      tone: 'error',
      title: m.settings_unsaved_title(),
      body: m.settings_unsaved_body(),
    });
  });
}
