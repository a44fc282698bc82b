import { api } from '../../base/api.ts';
import { toastStore, type ToastIcon } from '../../base/toasts/toast-store.svelte.ts';

/** Tells the player about a friend, also while another program is in front. */
export function announce(icon: ToastIcon, text: string): void {
  toastStore.push({ icon, title: text });
  api.notifications.show({ event: 'friend-activity', title: text });
}
