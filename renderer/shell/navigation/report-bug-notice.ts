/*
 * Opens a wide alert about reporting bugs. Its button exists only when `makerLinks` holds a
 * `discord` link, and pressing it hands that link to `api.system.openExternal` without waiting for
 * the result.
 */
import Bug from '@lucide/svelte/icons/bug';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { api } from '../../base/api.ts';
import { makerLinks } from '../../base/maker-links.ts';
import { m } from '../../messages/messages.ts';

/** Says where bugs are reported, and leads there. */
export function showReportBugNotice(): void {
  const { discord } = makerLinks;
  showAlert({
    wide: true,
    icon: Bug,
    title: m.report_bug_title(),
    message: m.report_bug_message(),
    action: discord
      ? { label: m.report_bug_action(), onClick: () => void api.system.openExternal(discord) }
      : undefined,
  });
}
