import { existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type {
  ContentItem,
  ContentManifest,
  ContentOrigin,
  ContentType,
  Project,
  ProjectFile,
} from '../../../bridge/records/content.ts';
import type {
  InstallContentResult,
  ProjectWithVersion,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff, pathWhen, switchedPath } from '../../../bridge/switched-off.ts';
import { errorMessage } from '../../base/errors.ts';
import { TEMP_SUFFIX } from '../../base/files/atomic.ts';
import { hashFile } from '../../base/files/hash.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { renameReplacing } from '../../base/files/move.ts';
import { isSamePath, safeJoinInside, toForwardSlashes } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import type { Lock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import {
  classifyInstallError,
  DuplicateContentSourceError,
  InstallError,
  ManualDownloadRequiredError,
} from '../../gamefiles/downloads/install-failure.ts';
import { DownloadJob } from '../../gamefiles/downloads/job.ts';
import { contentTask } from '../../gamefiles/downloads/task-kinds.ts';
import type { DownloadTask } from '../../gamefiles/downloads/task.ts';
import { folderMissing, isFolderMissing } from '../../gamefiles/missing-folder.ts';
import { installWorldArchive } from '../worlds/world-archive.ts';
import {
  contentFolderFor,
  contentKey,
  freeCopyName,
  itemContentFolder,
  itemPath,
  isPresent,
} from './content-folders.ts';
import {
  loadContentManifest,
  saveContentManifest,
  toContentDependencyRefs,
} from './content-manifest.ts';
import { isFromProject } from './content-selectors.ts';
import { INSTANCE_NOT_FOUND, isHeldByGame, log, type ContentTools } from './content-tools.ts';
import { isPlayersWork, listAsOwn } from './edited-content.ts';
import { sha1OfItems } from './identify-files.ts';
import { keepInUse } from './packs-in-use.ts';
import { loadWithRenamedFiles } from './renamed-files.ts';

export const FROM_ELSEWHERE: InstallContentResult = {
  success: false,
  error: 'This mod is already installed from another source',
  errorCode: 'duplicate_source',
};
export const DISTRIBUTION_RESTRICTED = 'Download URL not available (distribution restricted)';

export interface FileInstall extends ProjectWithVersion {
  contentType: ContentType;
  origin: ContentOrigin;
  /** Path of the installed copy to replace. If left out: the project's enabled copy, or its first. */
  filePath?: string | undefined;
  /** Installs the version again although the manifest says that it is there. */
  isRepair?: boolean;
  /** Keeps a switched-off item switched off. Otherwise the new version is on. */
  staysDisabled?: boolean;
  abortSignal?: AbortSignal | undefined;
}

type PlacedContent = Pick<ContentItem, 'filePath' | 'size' | 'fileHash'>;

/**
 * Brings one version of a project into an instance, in place of the version that is there. Until
 * the new file is complete nothing changes. The caller holds the instance's lock, or gives `withLock`,
 * which is taken only when the file has arrived. Throws only when the manifest can't be written.
 */
export async function installFile(
  instance: InstanceRecord,
  wanted: FileInstall,
  tools: ContentTools,
  withLock: Lock = async (_, task) => task(),
): Promise<InstallContentResult> {
  if (isFolderMissing(instance)) return failedWith(folderMissing(instance));
  const file = mainFileOf(wanted.version);
  if (!file) return failed('No file available for this version');
  let { url } = file;
  try {
    url ??= await askForUrl(wanted, file, tools);
  } catch (error) {
    return failedWith(error);
  }
  if (!url) return failed(DISTRIBUTION_RESTRICTED);

  const manifest = loadContentManifest(instance.id);
  if (await isInstalledFromElsewhere(instance, manifest, wanted, file)) {
    return FROM_ELSEWHERE;
  }
  const old = findInstalled(instance, manifest, wanted);
  if (old && !wanted.isRepair && isCurrent(instance, old, wanted)) {
    return { success: true, item: old };
  }

  // If this item is gone after the download, the player has removed it: the update is cancelled. An
  // item without its file doesn't count: the launcher itself may drop it from the manifest.
  const before = old && isPresent(instance, old) ? old : undefined;
  const download = { ...file, url, abortSignal: wanted.abortSignal };
  let arrived: string | undefined;
  try {
    arrived = await receive(instance, download, { ...wanted, old });
  } catch (error) {
    return failedWith(error);
  }
  try {
    const arrival = { download, arrived, before };
    return await withLock(instance.id, () => putInPlace(instance, wanted, arrival, tools));
  } finally {
    if (arrived) await discard(arrived);
  }
}

export function failed(error: string): InstallContentResult {
  return { success: false, error };
}

function failedWith(error: unknown): InstallContentResult {
  const failure = classifyInstallError(error);
  return { success: false, error: errorMessage(error) || 'Installation failed', failure };
}

/** Turns a failed result into the error that tells the player what to do. */
export function installErrorOf(
  { error, errorCode, failure }: Extract<InstallContentResult, { success: false }>,
  { name }: Pick<Project, 'name'>,
): Error {
  if (errorCode === 'duplicate_source') return new DuplicateContentSourceError();
  if (error === DISTRIBUTION_RESTRICTED) return new ManualDownloadRequiredError([name]);
  return failure ? new InstallError(error, failure) : new Error(error);
}

/** CurseForge leaves some download URLs out of its lists and gives them only on request. */
async function askForUrl(
  { project, version }: ProjectWithVersion,
  file: ProjectFile,
  { platforms }: ContentTools,
): Promise<string | null> {
  if (project.source !== 'curseforge') return null;
  return platforms.curseforge.getDownloadUrl(version.projectId, file.id);
}

/** Whether the very file is there already, known under another project or platform. */
async function isInstalledFromElsewhere(
  instance: InstanceRecord,
  { content }: ContentManifest,
  { project, origin, contentType }: FileInstall,
  { size, hashes: { sha1 } }: ProjectFile,
): Promise<boolean> {
  if (origin !== 'user' || contentType === 'world' || !sha1) return false;
  const wanted = sha1.toLowerCase();
  // Compares sizes where no hash is known: on a slow disk, reading hundreds of files takes long.
  const mayBeSame = ({ fileHash, size: itemSize }: ContentItem): boolean =>
    fileHash.sha1 ? fileHash.sha1.toLowerCase() === wanted : itemSize === size;
  const candidates = content.filter(
    (item) =>
      mayBeSame(item) &&
      !isFromProject(item, { projectId: project.id, source: project.source }) &&
      !isKeptAside(instance, item) &&
      isPresent(instance, item),
  );
  const hashes = await sha1OfItems(instance, candidates);
  return [...hashes.values()].includes(wanted);
}

function findInstalled(
  instance: InstanceRecord,
  { content }: ContentManifest,
  { project: { id: projectId, source }, filePath }: FileInstall,
): ContentItem | undefined {
  const copies = content.filter((item) => isFromProject(item, { projectId, source }));
  const switched = filePath && switchedPath(filePath);
  const installed = copies.filter((item) => !isKeptAside(instance, item));
  return (
    copies.find((item) => item.filePath === filePath) ??
    copies.find((item) => item.filePath === switched) ??
    installed.find(({ enabled }) => enabled) ??
    installed[0]
  );
}

function isCurrent(instance: InstanceRecord, item: ContentItem, { version }: FileInstall): boolean {
  return item.versionId === version.id && isPresent(instance, item);
}

interface Download extends ProjectFile {
  url: string;
  abortSignal: AbortSignal | undefined;
}

interface Arrival {
  download: Download;
  /** The path of the downloaded file; undefined if the right file was in its place already. */
  arrived: string | undefined;
  /** The installed copy that the new file is to replace, as it was when the download began. */
  before: ContentItem | undefined;
}

type Replacing = FileInstall & { old: ContentItem | undefined };

async function receive(
  instance: InstanceRecord,
  file: Download,
  wanted: Replacing,
): Promise<string | undefined> {
  const target = targetOf(instance, file, wanted);
  const isWorld = wanted.contentType === 'world';
  if (!isWorld && !(await downloadTask(file, target).shouldDownload())) return undefined;
  const arrived = `${target}.download`;
  try {
    await download(downloadTask(file, arrived), file.abortSignal);
    return arrived;
  } catch (error) {
    await discard(arrived);
    throw error;
  }
}

async function discard(arrived: string): Promise<void> {
  await rm(arrived, { force: true }).catch(() => {
    // A leftover file only takes up space: the next download starts anew.
  });
}

function targetOf(
  { directory }: InstanceRecord,
  { filename }: Download,
  { old, contentType, staysDisabled }: Replacing,
): string {
  const folder =
    old && contentType !== 'world'
      ? itemContentFolder(old.filePath, contentType)
      : contentFolderFor(contentType);
  const staysOff = staysDisabled && old?.enabled === false;
  return safeJoinInside(directory, folder, staysOff ? pathWhen(false, filename) : filename);
}

/** Looks up the old version again: it may have been renamed or removed during the download. */
async function putInPlace(
  instance: InstanceRecord,
  wanted: FileInstall,
  { download, arrived, before }: Arrival,
  tools: ContentTools,
): Promise<InstallContentResult> {
  if (!getInstances().getInstance(instance.id)) return failed(INSTANCE_NOT_FOUND);
  const manifest = await loadWithRenamedFiles(instance);
  const filePath = before?.filePath ?? wanted.filePath;
  const old = findInstalled(instance, manifest, { ...wanted, filePath });
  if (before && !old) return failedWith(new Error('Installation cancelled'));
  // If the item was on before the download but is off now, the player wants it to stay off.
  const staysDisabled = wanted.staysDisabled || before?.enabled;
  let placed: PlacedContent;
  let kept: ContentItem | undefined;
  try {
    if (old && (await isPlayersWork(instance, old, manifest))) {
      kept = await listAsOwn(instance, old, tools.now());
    }
    const target = targetOf(instance, download, { ...wanted, staysDisabled, old });
    const replaced = kept ? undefined : old;
    placed =
      wanted.contentType === 'world'
        ? await placeWorld(instance, arrived!, wanted)
        : await placeFile(instance, download, { target, replaced, manifest, arrived });
  } catch (error) {
    if (!isHeldByGame(instance, error)) return failedWith(error);
    const detail = errorMessage(error);
    const failure = { reason: 'held_by_game', retryable: true, detail } as const;
    return failedWith(new InstallError(detail, failure));
  }
  const item = newItem({ ...wanted, old }, placed, tools.now());
  record(instance.id, item, { old, kept });
  if (old && !kept) await keepInUse(instance.directory, [[old.filePath, item.filePath]]);
  return { success: true, item };
}

async function placeFile(
  instance: InstanceRecord,
  file: Download,
  {
    target,
    replaced,
    manifest,
    arrived,
  }: {
    target: string;
    replaced: ContentItem | undefined;
    manifest: ContentManifest;
    arrived: string | undefined;
  },
): Promise<PlacedContent> {
  const oldPath = replaced && itemPath(instance, replaced);

  let task = downloadTask(file, target);
  const isFree = !existsSync(task.path) || (oldPath && isSamePath(task.path, oldPath));
  const isThere = !isFree && (await task.existingFileMatchesHash({ sizeGate: true }));
  if (!isFree && !isThere) {
    // Whoever put another file of this name there wants to keep it.
    const { dir, base } = path.parse(task.path);
    task = downloadTask(file, path.join(dir, freeCopyName(dir, base)));
  }
  if (arrived && !isThere) await renameReplacing(arrived, task.path);
  else await download(task, file.abortSignal);
  if (oldPath && !isSamePath(task.path, oldPath)) {
    try {
      await removeAll(oldPath);
    } catch (error) {
      // The running game holds the old file. With both versions the game wouldn't start again.
      if (!isThere) await removeAll(task.path);
      throw error;
    }
  }
  if (replaced) await removeTwin(instance, replaced, { manifest, newPath: task.path });

  const { sha1, sha512, md5 } = file.hashes;
  const computed = sha1 && sha512 ? undefined : await hashFile(task.path, ['sha1', 'sha512']);
  return {
    filePath: toForwardSlashes(path.relative(instance.directory, task.path)),
    size: (await stat(task.path)).size,
    fileHash: {
      sha1: (sha1 || computed?.sha1)?.toLowerCase(),
      sha512: (sha512 || computed?.sha512)?.toLowerCase(),
      ...(md5 && { md5: md5.toLowerCase() }),
    },
  };
}

/**
 * Removes a switched-off copy of the old version, which nothing else would ever clear away. A copy that
 * the player has edited stays.
 */
async function removeTwin(
  instance: InstanceRecord,
  old: ContentItem,
  { manifest, newPath }: { manifest: ContentManifest; newPath: string },
): Promise<void> {
  const filePath = pathWhen(false, old.filePath);
  const twin = itemPath(instance, { filePath });
  const isOther = manifest.content.some((item) => isSamePath(item.filePath, filePath));
  if (isOther || isSamePath(twin, newPath) || !(await statusOf(twin))?.isFile()) return;
  if (await isPlayersWork(instance, { ...old, filePath }, manifest)) return;
  await removeAll(twin).catch((error: unknown) => log.warn(`Failed to remove ${twin}:`, error));
}

/** Other versions of the world stay as they are: what the player built lies in them. */
async function placeWorld(
  { directory }: InstanceRecord,
  archive: string,
  { project }: FileInstall,
): Promise<PlacedContent> {
  const saves = contentFolderFor('world');
  const { folderName, totalSize } = await installWorldArchive(
    archive,
    path.join(directory, saves),
    project.slug || project.name || path.basename(archive, '.download'),
  );
  return { filePath: `${saves}/${folderName}`, size: totalSize, fileHash: {} };
}

function downloadTask({ url, size, hashes }: Download, target: string): DownloadTask {
  const task = contentTask(url, target, size, hashes);
  // Without a hash, a file that is there already can't be checked, so it is downloaded again.
  task.force = !task.verifiable;
  task.isSuspect = true;
  return task;
}

async function download(task: DownloadTask, abortSignal?: AbortSignal): Promise<void> {
  const job = new DownloadJob(1);
  job.addFiles([task]);
  const downloading = job.downloadAll({ ...(abortSignal && { abortSignal }) });
  // A part of the file would otherwise stay in the player's folder for good.
  const result = await downloading.finally(() => discard(task.path + TEMP_SUFFIX));
  if (result.cancelled) throw new Error('Installation cancelled');
  if (result.success) return;
  const { raw, reason } = result.failedFiles[0]!;
  // Pages know by the first word that there is no connection.
  const text = reason === 'network' ? `offline: The download failed (${raw})` : raw;
  throw new Error(text, { cause: result.error });
}

function newItem(
  { project, version, contentType, origin, old }: Replacing,
  placed: PlacedContent,
  now: Date,
): ContentItem {
  const time = now.toISOString();
  return {
    ...placed,
    filename: path.posix.basename(placed.filePath),
    contentType,
    name: project.name,
    ...(project.summary && { description: project.summary }),
    ...(project.author && { author: project.author }),
    ...(project.iconUrl && { iconUrl: project.iconUrl }),
    projectId: project.id,
    versionId: version.id,
    ...(version.versionNumber && { versionNumber: version.versionNumber }),
    source: project.source,
    enabled: !isSwitchedOff(placed.filePath),
    ...(old?.packEnabled !== undefined && { packEnabled: old.packEnabled }),
    origin,
    installedAt: time,
    updatedAt: time,
    gameVersions: version.gameVersions,
    loaders: version.loaders,
    releaseType: version.releaseType,
    dependencies: toContentDependencyRefs(version.dependencies),
  };
}

/** Reads the manifest again: others may have changed it during the download. */
function record(
  instanceId: string,
  item: ContentItem,
  { old, kept }: { old: ContentItem | undefined; kept: ContentItem | undefined },
): void {
  const manifest = loadContentManifest(instanceId);
  if (old) followOverride(manifest, old, item);
  const place = manifest.content.findIndex(({ filePath }) => filePath === old?.filePath);
  if (place === -1) manifest.content.push(item);
  else manifest.content[place] = item;
  if (kept) manifest.content.push(kept);
  // Any other entry with this path is out of date: the new file lies there now.
  manifest.content = manifest.content.filter(
    (other) => other === item || !isSamePath(other.filePath, item.filePath),
  );
  saveContentManifest(instanceId, manifest);
}

/** Corrects an updated file's path in `overrideFiles`, so the next pack version replaces it. */
function followOverride(
  { modpackLink }: ContentManifest,
  old: ContentItem,
  item: ContentItem,
): void {
  if (!modpackLink?.overrideFiles) return;
  modpackLink.overrideFiles = modpackLink.overrideFiles.map((file) => {
    const isOld = contentKey(toForwardSlashes(file)) === contentKey(old.filePath);
    return isOld ? pathWhen(!isSwitchedOff(file), item.filePath) : file;
  });
}
