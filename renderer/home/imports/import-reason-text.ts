/*
 * Turns the reason why a profile can't be imported into a translated sentence.
 */
import type { ImportReason } from '../../../bridge/records/launcher-import.ts';
import { m } from '../../messages/messages.ts';

/**
 * Holds the message functions uncalled, so that the text is made at each request and not once at
 * loading. The type demands an entry for each reason.
 */
const TEXTS: Readonly<Record<ImportReason, () => string>> = {
  rolling: m.import_official_reason_rolling,
  'version-not-found': m.import_official_reason_version_not_found,
  'version-unreadable': m.import_official_reason_version_unreadable,
  unreadable: m.import_curseforge_reason_unreadable,
  'not-installed': m.import_modrinth_reason_not_installed,
  quarantined: m.import_modrinth_reason_quarantined,
  'no-version': m.import_common_reason_no_version,
  'unknown-loader': m.import_common_reason_unknown_loader,
};

/** Returns a general text if the reason is missing or unknown. */
export function importReasonText(reason: ImportReason | undefined): string {
  // Both a missing reason and one without an entry give undefined here, which leads to the general
  // text.
  return ((reason && TEXTS[reason]) ?? m.import_common_not_importable)();
}
