/*
 * Puts a version's files on the disk and unpacks its natives into the instance's folder. Unless a
 * repair is forced, a version that is already installed skips the fetching and goes straight to
 * the natives. Otherwise the Java runtime is settled first, then the game's files are collected
 * and downloaded together with the runtime's, and jar mods are applied last. The run's signal is
 * checked between steps, and errors are logged and passed on to the caller.
 */
import path from 'node:path';
import type { InstallPhase } from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { createLogger } from '../../base/log.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';
import type { DownloadPhase } from '../../gamefiles/downloads/job-progress.ts';
import { isVersionInstalled } from '../../gamefiles/downloads/installed-version.ts';
import { bringBackOwnFiles } from '../../gamefiles/downloads/republished-files.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { extractNatives } from '../../gamefiles/libraries/extract-natives.ts';
import { platformForArch } from '../../gamefiles/libraries/platform.ts';
import { resolveNatives } from '../../gamefiles/libraries/resolve-libraries.ts';
import { downloadFiles, type DownloadOptions } from './download-files.ts';
import { collectGameFiles } from './game-files.ts';
import { throwIfCancelled, type InstallRun } from './install-job.ts';
import { applyJarMods } from './jar-mods.ts';
import { phaseProgress } from './phase-progress.ts';
import { findNeededRuntime } from './runtime-files.ts';

const log = createLogger('Install/Game');

/** Downloads and unpacks the files that a version needs to run in an instance. */
export async function installGameFiles(run: InstallRun, version: ResolvedVersion): Promise<void> {
  try {
    // Other versions may have files at the same paths. These are backed up before being replaced.
    await bringBackOwnFiles(version, run.signal);
    throwIfCancelled(run.signal);
    if (!run.force && (await isVersionInstalled(version, run.signal))) {
      // The check above isn't told about the instance, whose own `natives` folder may still be
      // missing, so the natives are unpacked even if nothing is fetched.
      await unpackNatives(run, version);
    } else {
      await fetchFiles(run, version);
      await unpackNatives(run, version);
      // Works on downloaded files, so it must come after `fetchFiles`.
      if (version.jarMods) await layModsOverJar(run, version);
    }
    // The job asks `isInstalled` right after its steps; without this it could get an answer from
    // before the installation.
    getGames().invalidateVerificationCache(version.id);
  } catch (error) {
    log.error('Error:', error);
    throw error;
  }
}

async function fetchFiles(run: InstallRun, version: ResolvedVersion): Promise<void> {
  // Comes before the collecting, so that a missing Java ends the job before a game file is
  // requested.
  const withRuntime = await findNeededRuntime(run, version);
  const files = await collectGameFiles(run, version);
  if (run.force) {
    for (const file of files) {
      // A repair also distrusts files whose size and date look right.
      file.isSuspect = true;
      // What can't be compared with a hash is fetched again.
      file.force ||= !file.verifiable;
    }
  }
  throwIfCancelled(run.signal);
  await withRuntime((runtimeFiles) => download([...runtimeFiles, ...files], run));
  throwIfCancelled(run.signal);
}

/**
 * Natives are shown as libraries. A phase without an entry here falls back to
 * `downloading_client`.
 */
const PHASES: Partial<Record<DownloadPhase, InstallPhase>> = {
  java: 'installing_java',
  client: 'downloading_client',
  libraries: 'downloading_libraries',
  natives: 'downloading_libraries',
  assets: 'downloading_assets',
};

async function download(files: DownloadTask[], run: InstallRun): Promise<void> {
  // With an empty list no download job is started, so the finished phase is reported here.
  if (files.length === 0) {
    const done = { percentage: 100 };
    run.onProgress(phaseProgress('downloading_client', 'All files up to date', done));
    return;
  }
  // Verifying wins over the phase: assets that are being checked show as `collecting_files`, and
  // as `downloading_assets` otherwise.
  const phaseOf: DownloadOptions['phaseOf'] = ({ phase, verifying }) =>
    verifying ? 'collecting_files' : (PHASES[phase] ?? 'downloading_client');
  await downloadFiles(files, run, { scope: 'game', phaseOf });
}

async function unpackNatives(
  { instanceDir, onProgress }: InstallRun,
  { libraries, gameArch }: ResolvedVersion,
): Promise<void> {
  onProgress(phaseProgress('extracting_natives', 'Extracting natives...'));
  const natives = resolveNatives(libraries, platformForArch(gameArch));
  await extractNatives(natives, LIBRARIES_DIR, path.join(instanceDir, 'natives'));
  onProgress(phaseProgress('extracting_natives', 'Natives extracted', { percentage: 100 }));
}

async function layModsOverJar({ onProgress }: InstallRun, version: ResolvedVersion): Promise<void> {
  onProgress(phaseProgress('running_processors', 'Applying jar mods...'));
  await applyJarMods(version);
  onProgress(phaseProgress('running_processors', 'Jar mods applied', { percentage: 100 }));
}
