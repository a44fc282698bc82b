/*
 * Translates the detailed phase of an installation into one of a few labels. One table leads from
 * phase to group, the other from group to a message function, so phases can share a label without
 * repeating it.
 */
import type { InstallPhase } from '../../../bridge/records/installation.ts';
import { m } from '../../messages/messages.ts';

/** The labels that users see. Several steps of an installation share one label. */
const GROUP_LABELS = {
  queued: m.download_phase_queued,
  preparing: m.download_phase_preparing,
  downloading: m.download_phase_downloading,
  extracting: m.download_phase_extracting,
  installing: m.download_phase_installing,
  complete: m.download_phase_complete,
  failed: m.download_phase_failed,
  cancelled: m.download_phase_cancelled,
};

/** "error" is the phase of a failed installation in the list of downloads. */
const INSTALL_PHASE_GROUPS: Readonly<Record<InstallPhase | 'error', keyof typeof GROUP_LABELS>> = {
  queued: 'queued',
  preparing: 'preparing',
  collecting_files: 'preparing',
  processing_installer: 'preparing',
  downloading_modpack: 'downloading',
  downloading_installer: 'downloading',
  downloading_mods: 'downloading',
  downloading_client: 'downloading',
  downloading_libraries: 'downloading',
  downloading_assets: 'downloading',
  extracting_modpack: 'extracting',
  extracting_natives: 'extracting',
  copying_overrides: 'installing',
  building_manifest: 'installing',
  installing_java: 'installing',
  running_processors: 'installing',
  complete: 'complete',
  failed: 'failed',
  error: 'failed',
  cancelled: 'cancelled',
};

export function getPhaseLabel(phase: string): string {
  // An unknown phase is shown as it stands. The check covers own keys only, so an inherited name
  // such as "toString" counts as unknown.
  if (!Object.hasOwn(INSTALL_PHASE_GROUPS, phase)) return phase;
  // The message function is called on each lookup: "copying_overrides" leads to "installing",
  // whose function then supplies the text.
  return GROUP_LABELS[INSTALL_PHASE_GROUPS[phase as InstallPhase]]();
}
