import { existsSync } from 'node:fs';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { errorMessage } from '../../base/errors.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLimiter } from '../../base/limiter.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import { lookUpProjects } from '../../content/platforms/project-lookup.ts';
import { DownloadIncompleteError, isGone } from '../../gamefiles/downloads/failures.ts';
import {
  InstallError,
  ManualDownloadRequiredError,
} from '../../gamefiles/downloads/install-failure.ts';
import { CHECKS_AT_ONCE } from '../../gamefiles/downloads/job.ts';
import { contentTask } from '../../gamefiles/downloads/task-kinds.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { downloadFiles } from '../install/download-files.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { findSources } from './find-sources.ts';
import {
  labelOf,
  nameIn,
  platformFailure,
  type LostFile,
  type Modpack,
  type PackFile,
} from './modpack.ts';
import type { PackedInstance } from './packed-instance.ts';
import { switchOnRequired } from './required-mods.ts';

/** The content platforms serve fewer at once than the game's own servers. */
const DOWNLOADS_AT_ONCE = 6;

export interface PackFiles {
  /** The files that the instance gets from the pack, except those in the archive. */
  files: PackFile[];
  /** Those of them that aren't in their place yet. */
  missing: PackFile[];
}

/**
 * Fails when the game needs a file that can't be downloaded: only the player can fetch it, no
 * server has it any more, or a platform that may have it can't be reached.
 */
export async function collectPackFiles(
  run: InstallRun,
  pack: Modpack,
  instance: PackedInstance,
  platforms: ContentPlatforms,
): Promise<PackFiles> {
  const isUpdate = instance.versionId !== undefined;
  const { files: named, lost } = await pack.collectFiles({ ...run, platforms, isUpdate });
  const wanted = switchOnRequired(await withProjects(named, platforms), instance);
  const files = instance.choose(wanted);
  const limit = createLimiter(CHECKS_AT_ONCE);
  const areInPlace = await Promise.all(
    files.map((file) => limit(() => isInPlace(file, instance, run))),
  );
  const isMissing = (_: PackFile, i: number): boolean => !areInPlace[i];
  const missing = await findSources(files.filter(isMissing), platforms);

  const placed = lost.flatMap((file) => toPlacedFile(file, instance) ?? []);
  const unknown = lost.filter(
    (file) => file.enabled && !instance.findLost(file) && !instance.hasOwnVersion(file),
  );
  const withoutSource = missing.filter(({ urls }) => urls.length === 0);
  const needed = withoutSource.filter((file) => isNeeded(file, instance));
  const names = [...unknown.map(({ name }) => name), ...needed.map(fileLabelOf)];
  const failure = needed.map((file) => file.failure).find(Boolean);
  if (failure) {
    // A player who can never reach that platform may fetch the named files himself.
    const text = `${errorMessage(failure)}\nStill missing: ${names.join(', ')}`;
    throw platformFailure(failure, text);
  }
  const gone = needed.filter(({ source }) => source !== 'curseforge');
  if (gone.length > 0) throw goneError(gone);
  if (names.length > 0) {
    const pages = [...unknown.map(({ name }) => name), ...needed.map(pageOf)];
    throw new ManualDownloadRequiredError(names, pages);
  }
  const leftOut = new Set(withoutSource.map(({ path }) => path));
  return {
    files: [...files.filter(({ path }) => !leftOut.has(path)), ...placed],
    missing: missing.filter(({ path }) => !leftOut.has(path)),
  };
}

/**
 * Downloads files into a folder that has the layout of the instance's. Returns those that no server
 * has any more, and that the game can do without.
 */
export async function downloadPackFiles(
  run: InstallRun,
  files: readonly PackFile[],
  { folder, instance }: { folder: string; instance: PackedInstance },
): Promise<PackFile[]> {
  const filesTotal = files.length;
  if (filesTotal === 0) return [];
  run.onProgress(phaseProgress('downloading_mods', 'Downloading mods...', { filesTotal }));
  const tasks = new Map(
    files.map((file) => [file, taskFor(file, safeJoinInside(folder, file.path))]),
  );
  const downloading = downloadFiles([...tasks.values()], run, {
    scope: 'mod',
    phaseOf: () => 'downloading_mods',
    atOnce: DOWNLOADS_AT_ONCE,
  });
  const gone = await downloading.then(
    () => [],
    (error: unknown) => {
      const paths = pathsOfGone(error);
      return files.filter((file) => paths.has(tasks.get(file)!.path));
    },
  );
  const needed = gone.filter((file) => isNeeded(file, instance));
  if (needed.length > 0) throw goneError(needed);
  const done = { percentage: 100, filesCompleted: filesTotal, filesTotal };
  run.onProgress(phaseProgress('downloading_mods', 'Mods downloaded', done));
  return gone;
}

/** Returns the files that no server has. Throws `error` if any file failed for another reason. */
function pathsOfGone(error: unknown): ReadonlySet<string> {
  if (!(error instanceof DownloadIncompleteError && error.failure.files.every(isGone))) throw error;
  return new Set(error.failure.files.map((file) => file.path));
}

/** Whether the instance needs the pack's file: it is switched on, and the player has no copy. */
function isNeeded(file: PackFile, instance: PackedInstance): boolean {
  const { source, namedProjectId: projectId, path, failure } = file;
  if (instance.placeOf(file) !== path) return false;
  // A `failure` may be temporary: the file is downloaded later, not replaced by the player's copy.
  return Boolean(failure) || !instance.hasOwnVersion({ source, projectId, path });
}

/** Adds the file's name: the player needs this very file, not the newest on the mod's page. */
function fileLabelOf(file: PackFile): string {
  const label = labelOf(file);
  const filename = nameIn(file.path);
  return label === filename ? label : `${label} (${filename})`;
}

/** Returns the address of the file's own page, or its name if that is unknown. */
function pageOf(file: PackFile): string {
  const { project, versionId } = file;
  return project?.websiteUrl ? `${project.websiteUrl}/files/${versionId}` : fileLabelOf(file);
}

function goneError(files: readonly PackFile[]): InstallError {
  const detail = files.map(labelOf).join(', ');
  const failure = { reason: 'gone', retryable: false, detail } as const;
  return new InstallError(`No server has these files any more: ${detail}`, failure);
}

function toPlacedFile(file: LostFile, instance: PackedInstance): PackFile | undefined {
  const placed = instance.findLost(file);
  if (!placed) return undefined;
  const { filePath, contentType, fileHash: hashes, size } = placed;
  return { ...file, path: pathWhen(true, filePath), contentType, urls: [], hashes, size, placed };
}

/** Whether another file of the pack lies at `place`: the pack may have two files for one path. */
export async function isReplaced(file: PackFile, place: string): Promise<boolean> {
  const task = taskFor(file, place);
  if (!task.verifiable || !existsSync(place)) return false;
  return !(await task.existingFileMatchesHash({ sizeGate: false }));
}

/** Adds each file's project, if it is known: the project has the name and the picture to show. */
async function withProjects(files: PackFile[], platforms: ContentPlatforms): Promise<PackFile[]> {
  const nameless = files.filter(({ project, projectId }) => !project && projectId);
  const projectOf = await lookUpProjects(nameless, platforms);
  return files.map((file) => ({ ...file, project: file.project ?? projectOf(file) }));
}

/** Whether the instance has the file, on or off: `placePack` switches it later if needed. */
async function isInPlace(
  file: PackFile,
  instance: PackedInstance,
  { force }: Pick<InstallRun, 'force'>,
): Promise<boolean> {
  const place = safeJoinInside(instance.folder, instance.find(file.path) ?? file.path);
  const task = taskFor(file, place);
  if (!task.verifiable) return !force && existsSync(place);
  task.isSuspect = force;
  // Packs may be wrong about sizes.
  return task.existingFileMatchesHash({ sizeGate: false });
}

function taskFor({ urls, size, hashes }: PackFile, place: string): DownloadTask {
  const [url = '', ...others] = urls;
  const task = contentTask(url, place, size, hashes);
  task.fallbackUrls = others;
  // A file that can't be verified may be left over from another version.
  task.force = !task.verifiable;
  return task;
}
