/*
 * Turns failure records into texts for users and keeps no state. A report on failed files is
 * summed up by reason, unless the connection alone explains every failure, in which case one
 * sentence about it replaces the counts. The failure of a whole installation is looked up by its
 * reason, and a reason without a text gives undefined, so that each caller can choose its own
 * fallback.
 */
import type {
  DownloadFailureReport,
  FailureReasonCount,
  InstallFailure,
} from '../../../bridge/records/downloads.ts';
import { m } from '../../messages/messages.ts';

/**
 * How many files failed and why; `details` names each file. Show `summary` where there is a "Retry"
 * button, else `cause`.
 */
export function summariseFileFailures({ failed, reasons, files }: DownloadFailureReport): {
  summary: string;
  cause: string;
  reasons: string;
  details: string;
} {
  const reasonTexts = reasons.map(reasonText).join(', ');
  const connection = connectionFailure(reasons);
  // Two timeouts and one HTTP error give the lead for `failed` with both reason texts in brackets.
  // Timeouts alone give just the connection text.
  const cause = connection ?? `${m.download_fail_lead({ count: failed })} (${reasonTexts}).`;
  return {
    summary: connection ?? `${cause} ${m.download_fail_resume_hint()}`,
    cause,
    reasons: reasonTexts,
    details: files.map(({ path, raw }) => `${path}\t${raw}`).join('\n'),
  };
}

export function describeInstallFailure(failure: InstallFailure): {
  message: string;
  details: string;
} {
  const message = reasonMessage(failure) ?? m.install_fail_unknown();
  // A list of pages takes the place of `detail`, one page per line. Even an empty list does, since
  // `??` passes over only null and undefined.
  return { message, details: failure.pages?.join('\n') ?? failure.detail };
}

/** The reason as one text, for places that show no details. */
export function installFailureText(failure: InstallFailure): string {
  // The raw `detail` is the fallback here, because a general "unknown" text would lose it where no
  // details are shown.
  return reasonMessage(failure) ?? failure.detail;
}

/** A text about the user's connection, if that is the reason for all failures. */
function connectionFailure(reasons: FailureReasonCount[]): string | undefined {
  // Each entry covers a whole reason, so 12 network failures in one entry count as one. Network
  // and timeout together give undefined, and the reasons are then listed one by one.
  if (reasons.length !== 1) return undefined;
  if (reasons[0]!.reason === 'network') return m.install_fail_offline();
  return reasons[0]!.reason === 'timeout' ? m.install_fail_timeout() : undefined;
}

function reasonText({ reason, count, status = 0 }: FailureReasonCount): string {
  if (reason === 'timeout') return m.download_fail_timeout({ count });
  if (reason === 'http') return m.download_fail_http({ count, status });
  if (reason === 'hash_mismatch') return m.download_fail_hash({ count });
  if (reason === 'network') return m.download_fail_network({ count });
  return m.download_fail_other({ count });
}

/**
 * `detail` fills a different gap depending on the reason: a folder, files or mods.
 */
function reasonMessage({ reason, status = 0, detail }: InstallFailure): string | undefined {
  if (reason === 'timeout') return m.install_fail_timeout();
  if (reason === 'offline') return m.install_fail_offline();
  if (reason === 'http') return m.install_fail_http({ status });
  if (reason === 'rate_limited') return m.install_fail_rate_limited();
  if (reason === 'hash_mismatch') return m.install_fail_hash_mismatch();
  if (reason === 'io') return m.install_fail_io();
  if (reason === 'held_by_game') return m.mods_switch_running();
  if (reason === 'folder_missing') return m.launch_error_folder_missing({ folder: detail });
  if (reason === 'folder_unreadable') return m.launch_error_folder_unreadable();
  if (reason === 'dead_link') return m.install_fail_dead_link();
  if (reason === 'lost_version_files') return m.install_fail_lost_version_files({ files: detail });
  if (reason === 'files_taken') return m.install_fail_files_taken();
  if (reason === 'rosetta_missing') return m.launch_error_rosetta();
  if (reason === 'manual_download') return m.install_fail_manual_download({ mods: detail });
  if (reason === 'gone') return m.install_fail_gone({ files: detail });
  if (reason === 'duplicate_source') return m.install_already_installed_message();
  return undefined;
}
