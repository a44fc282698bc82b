/*
 * Runs the patcher inside OptiFine's installer on the vanilla client jar and stores the result as
 * a library. A mark file in the version's folder, tied to the installer's SHA-1, lets later runs
 * skip this work. The patcher writes to a temporary path, and the mark follows only once
 * `replaceFile` has succeeded, so a failed or cancelled run leaves no new mark.
 */
import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import { sha1File } from '../../base/files/hash.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { listZipEntries } from '../../base/files/zip-read.ts';
import { createLogger } from '../../base/log.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { getGames } from '../../core/registry.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { VersionManagerError } from '../../gamefiles/version-manager-error.ts';
import { optifineLibraryName, optifineVersionId } from '../../gamefiles/versions/optifine.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import type { OptifineInstaller } from '../records/installer.ts';
import { isStepDone, markStepDone } from './install-mark.ts';
import { describeFailure, outputsOf, realPath, runJavaProgram } from './java-program.ts';
import { findPlayedVersions } from './played-versions.ts';

const log = createLogger('Install/OptiFine');

const OUTPUT_BYTES = 256 * 1024;

/** Makes the library with the classes that OptiFine patches. */
export async function patchOptifine(
  { force, signal, onProgress }: InstallRun,
  { info, installerJarPath }: OptifineInstaller,
  java: string,
): Promise<void> {
  const done = { percentage: 100 };
  const versionId = optifineVersionId(info);
  const folder = path.dirname(clientJarPath(versionId));
  const markFile = path.join(folder, '.optifine-patched');
  const olderMark = path.join(folder, '.optifine-done');
  // Identifies the installer by its content: the same jar at another path gives the same hash,
  // while another jar of the same OptiFine version gives a different one.
  const installer = await sha1File(installerJarPath);
  const isPlayed = findPlayedVersions().includes(versionId);
  // An older launcher, which may share the data folder, has a mark of its own. While that one is
  // there, the older launcher was the last to patch, and nobody knows with which installer. So its
  // mark only counts while a running game needs the library.
  const isDone = existsSync(olderMark)
    ? isPlayed && (await isStepDone(olderMark))
    : await isStepDone(markFile, installer);
  // A forced run patches again unless a running game plays this version. So done, forced and not
  // played means patching, while done, forced and played means skipping. If the step isn't done,
  // it runs even while the version is played.
  if (isDone && (!force || isPlayed)) {
    log.info(`Skipping - sentinel exists: ${markFile}`);
    onProgress(phaseProgress('running_processors', 'OptiFine already installed', done));
    return;
  }
  onProgress(phaseProgress('running_processors', 'Patching OptiFine...'));
  // This is the jar in the vanilla version's folder, found by `mcVersion`. The marks lie in the
  // folder of OptiFine's own version, found by `versionId`.
  const clientJar = clientJarPath(info.mcVersion);
  if (!existsSync(clientJar)) {
    throw failure(
      `Vanilla Minecraft ${info.mcVersion} client jar is missing - cannot patch OptiFine`,
    );
  }

  const library = mavenPath(optifineLibraryName(info));
  const target = safeJoinInside(LIBRARIES_DIR, library);
  await mkdir(path.dirname(target), { recursive: true });
  await replaceFile(target, async (temporary) => {
    // A file that an earlier attempt has left must not count as made by this one.
    await rm(temporary, { force: true });
    await runPatcher([clientJar, installerJarPath, temporary], { java, signal });
    // Exit code 0 and an existing file don't prove that the jar is whole. Listing its entries
    // makes a broken one fail inside the callback, before the mark is written.
    await listZipEntries(temporary).catch((error: unknown) => {
      throw failure(`OptiFine patch produced an unreadable jar: ${errorMessage(error)}`);
    });
  });
  // The new mark comes first, then the older one goes. If the launcher stops between the two, the
  // older mark still decides, and the next run patches again unless the version is being played.
  await markStepDone(markFile, [library], { version: info.optifineVersion, installer });
  await rm(olderMark, { force: true });
  // The library has just changed, so an earlier verification result for this version may no longer
  // hold.
  getGames().invalidateVerificationCache(versionId);
  onProgress(phaseProgress('running_processors', 'OptiFine installed', done));
}

async function runPatcher(
  files: [clientJar: string, installer: string, target: string],
  { java, signal }: { java: string; signal: AbortSignal },
): Promise<void> {
  const args = files.map(realPath);
  // The installer is used twice: as the class path that holds `optifine.Patcher`, and as the
  // second of the program's three arguments. `files` always has three items, so the empty default
  // only satisfies the type checker.
  const [, installer = ''] = args;
  const program = { java, classPath: [installer], mainClass: 'optifine.Patcher', args };
  log.info(
    `Running OptiFine patcher: ${[java, '-cp', installer, 'optifine.Patcher', ...args].join(' ')}`,
  );
  const end = await runJavaProgram({ ...program, outputBytes: OUTPUT_BYTES, signal });
  // Both conditions count: a patcher that exits with 0 but leaves no file has failed too.
  if (end.code === 0 && existsSync(files[2])) return;
  log.error(`OptiFine patcher failed (exit ${end.code})\n${outputsOf(end)}`);
  throw failure(describeFailure('OptiFine patcher', end));
}

function failure(message: string): VersionManagerError {
  return new VersionManagerError('FORGE_INSTALLER_FAILED', message);
}
