import Bug from '@lucide/svelte/icons/bug';
import { m } from '../../messages/messages.ts';
import { showAlert } from '../alerts/alert-dialog-store.svelte.ts';
import { api } from '../api.ts';
import { makerLinks } from '../maker-links.ts';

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
