/*
 * Turns the kind and stage of an updater failure into a title, a longer explanation and a short
 * status text. Each function tests its cases in order and ends in a fallback, so a null kind or
 * stage gets a text, too.
 */
import type { UpdaterErrorKind, UpdaterErrorStage } from '../../../bridge/records/updater.ts';
import { m } from '../../messages/messages.ts';

export function updaterErrorTitle(stage: UpdaterErrorStage | null): string {
  if (stage === 'install') return m.updater_error_title_install();
  if (stage === 'download') return m.updater_error_title_download();
  return m.updater_error_title_check();
}

/** Explains the failure and, where that helps, what trying again does. */
export function updaterErrorBody(
  kind: UpdaterErrorKind | null,
  stage: UpdaterErrorStage | null,
  version: string | null,
): string {
  // These two kinds win over the stage: `disk` during a `download` gives `install_fail_io`, not
  // the download text.
  if (kind === 'install-failed') {
    return m.updater_error_body_install_failed({ version: version ?? '' });
  }
  if (kind === 'disk') return m.install_fail_io();
  if (stage === 'install') return m.updater_error_body_install();
  if (stage === 'download') {
    return kind === 'verification'
      ? m.updater_error_body_download_mismatch()
      : m.updater_error_body_download();
  }
  // Reached for the check stage and for null. `verification` counts only in a download, so here it
  // gets the generic text.
  return kind === 'network' ? m.updater_error_body_check() : m.updater_error_generic();
}

/** Returns the short text for the status line in the settings. */
export function updaterErrorMessage(kind: UpdaterErrorKind | null): string {
  if (kind === 'network') return m.updater_error_network();
  if (kind === 'verification') return m.updater_error_verification();
  if (kind === 'disk') return m.install_fail_io();
  if (kind === 'install-failed') return m.updater_error_install_failed();
  return m.updater_error_generic();
}
