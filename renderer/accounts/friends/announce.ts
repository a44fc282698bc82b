import { api } from '../../base/api.ts';
import { toastStore, type ToastIcon } from '../../base/toasts/toast-store.svelte.ts';
import { friendBlocklistStore } from './friend-blocklist-store.svelte.ts';

/**
 * Tells the player what somebody has done, also while another program is in front. Nothing is told
 * of those whom the player has blocked.
 */
export function announce(icon: ToastIcon, profileId: string, text: string): void {
  if (friendBlocklistStore.isBlocked(profileId)) return;
  toastStore.push({ icon, title: text });
  api.notifications.show({ event: 'friend-activity', title: text });
}
