import { m } from '../../messages/messages.ts';
import type { friendsStore } from './friends-store.svelte.ts';

const NOTICES = {
  temporary_unavailable: m.friends_state_unavailable,
  connection_issue: m.friends_state_connection_issue,
  generic_error: m.friends_state_generic_error,
};

/** Why the friends on screen may be those of a while ago; nothing when they aren't. */
export function friendsNotice(state: typeof friendsStore.state): string | undefined {
  return NOTICES[state as keyof typeof NOTICES]?.();
}
