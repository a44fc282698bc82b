/*
 * Warns that something was installed but lacks things it needs. One alert covers them all: its
 * message gives a line with a reason for each need, while its details hold the raw errors of
 * failed installations.
 */
import type { DependencyFailure, UnmetNeed } from '../../../bridge/records/content-changes.ts';
import { showAlert } from '../../base/alerts/alert-dialog-store.svelte.ts';
import { m } from '../../messages/messages.ts';
import { describeInstallFailure } from './failure-texts.ts';

/**
 * Covers only the reasons of `DependencyFailure`; `reasonOf` handles the others before it looks
 * here.
 */
export const DEPENDENCY_FAILURES: Readonly<Record<DependencyFailure, () => string>> = {
  'project-not-found': m.dep_proposal_reason_not_found,
  'no-compatible-version': m.dep_proposal_reason_no_version,
  'fetch-failed': m.dep_proposal_reason_fetch_failed,
};

/** `name`: the content or instance that was installed, but lacks something that it needs. */
export function tellUnmetNeeds(name: string, needs: readonly UnmetNeed[] = []): void {
  if (needs.length === 0) return;
  const lines = needs.map((need) => `• ${need.name}: ${reasonOf(need)}`);
  // Manual downloads stay out of the details, as their message line already includes `detail`. One
  // need switched off and one timed out give two lines but one detail.
  const failures = needs
    .filter((need) => need.reason === 'install-failed')
    .filter(({ failure }) => failure.reason !== 'manual_download')
    .map(({ name, failure }) => `${name}\t${failure.detail}`);
  showAlert({
    type: 'warning',
    wide: true,
    title: m.install_unmet_title(),
    message: `${m.install_unmet_message({ name })}\n\n${lines.join('\n')}`,
    details: failures.join('\n') || undefined,
  });
}

function reasonOf(need: UnmetNeed): string {
  if (need.reason === 'switched-off') return m.install_unmet_switched_off();
  if (need.reason === 'install-failed') return describeInstallFailure(need.failure).message;
  return DEPENDENCY_FAILURES[need.reason]();
}
