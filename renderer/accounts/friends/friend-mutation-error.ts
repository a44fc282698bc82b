/*
 * Turns a failed result into a translated message, taking the first condition that matches from
 * top to bottom.
 */
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import { m } from '../../messages/messages.ts';

/** Returns why a change to friends or friend requests failed, in words for the player. */
export function friendMutationError({ code, detailsStatus }: ServiceResult<unknown>): string {
  // The details are more precise than the code, so they go first: FORBIDDEN with ALREADY_FRIENDS
  // says that they are already friends, not that invites are rejected.
  if (detailsStatus === 'CANNOT_ADD_SELF') return m.friends_error_cannot_add_self();
  if (detailsStatus === 'ALREADY_FRIENDS') return m.friends_error_already_friends();
  if (detailsStatus === 'UNKNOWN_PROFILE') return m.friends_error_unknown_profile();
  if (detailsStatus === 'INVITE_REJECTED') return m.friends_error_invite_rejected();
  if (code === 'SIGN_IN_NEEDED') return m.login_expired();
  if (code === 'FORBIDDEN') return m.friends_error_invite_rejected();
  if (code === 'UNKNOWN_PROFILE') return m.friends_error_unknown_profile();
  if (code === 'CONNECTION_ISSUE') return m.friends_state_connection_issue();
  return m.friends_state_generic_error();
}
