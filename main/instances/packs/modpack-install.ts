/*
 * Carries a modpack request through to an installed instance. For a new instance, the pack is
 * opened while its folder is being filled, and the instance is registered from what was read; an
 * update opens the pack in the existing instance's workspace instead. Both paths then share the
 * same steps: collect and download the pack's files, install the game, and place the pack last.
 * The workspace holds the archive and the new files between these steps, so it is removed after
 * success and partly cleared after a failure.
 */
import { isContentPlatform } from '../../../bridge/content-platforms.ts';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import { mainFileOf } from '../../../bridge/main-file.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { uniqueInstanceName } from '../../../bridge/unique-instance-name.ts';
import { unlessAborted } from '../../base/abort.ts';
import { errorMessage } from '../../base/errors.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { getContentManager } from '../../content/manager/content-manager.ts';
import { findProjectsOn } from '../../content/manager/other-platform.ts';
import { detectPackFormat } from '../../content/packs/pack-preview.ts';
import { getContentPlatforms } from '../../content/platforms/content-platforms.ts';
import type { ContentPlatforms } from '../../content/platforms/platform-client.ts';
import { affordableMemoryMb } from '../../core/memory.ts';
import { refuseMissingFolder } from '../../gamefiles/missing-folder.ts';
import { installGameFiles } from '../install/game-installer.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { assertJavaStarts } from '../install/runtime-files.ts';
import { neededAndMade, runProcessorsFor } from '../loaders/processors.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { openCurseforgePack } from './curseforge-pack.ts';
import { log, platformFailure, type Modpack } from './modpack.ts';
import { openMrpack } from './mrpack.ts';
import { collectPackFiles, downloadPackFiles } from './pack-downloads.ts';
import { findPackIcon, keepableIcon } from './pack-icon.ts';
import { resolvePackVersion } from './pack-version.ts';
import { PackWorkspace } from './pack-workspace.ts';
import { PackedInstance } from './packed-instance.ts';
import { placePack } from './place-pack.ts';
import { openTarnpack } from './tarnpack.ts';

/**
 * Installs a modpack as a new instance, or updates an existing instance to another version of its
 * pack. The files go to a separate folder first, so a failed download changes no instance.
 */
export async function installModpack(run: InstallRun, wanted: ModpackInstallRequest) {
  const isUpdate = wanted.mode === 'update';
  const present = getInstanceManager().getInstance(wanted.instanceId);
  // A repair (`force`) creates a missing folder again.
  if (present && !wanted.force) refuseMissingFolder(present);
  const text = isUpdate ? 'Preparing update...' : 'Starting installation...';
  run.onProgress(phaseProgress('preparing', text));
  // Comes before addInstance, so a version that can't be found ends the run before a new instance
  // is begun.
  const request = await unlessAborted(withPackFile(wanted, getContentPlatforms()), run.signal);
  // A new instance has its pack opened in here, outside the try block, so a failure at this stage
  // doesn't reach removeRemains. For an update the result is undefined, and the pack is opened
  // below.
  const added = isUpdate ? undefined : await addInstance(run, request);
  // Made for the instance's own folder, because addInstance worked with another workspace in the
  // folder that was handed to its fill step.
  const workspace = new PackWorkspace(run.instanceDir);
  // Cleanup errors are logged and not thrown. Otherwise they would turn a finished installation
  // into a failed one, or hide the error that stopped it.
  const tidyUp = (work: Promise<void>): Promise<void> =>
    work.catch((error: unknown) => log.warn('Cleanup failed:', errorMessage(error)));
  try {
    const opened = added ?? (await openPack(workspace, run, request));
    await installWith(workspace, run, request, opened);
    await tidyUp(workspace.remove());
    const { name, minecraftVersion, gameType, loaderVersion } = opened.pack;
    const loader = loaderVersion ? { name: gameType, version: loaderVersion } : undefined;
    const files = await neededAndMade(opened.version);
    return { files, modpackName: name, minecraftVersion, loader };
  } catch (error) {
    await tidyUp(removeRemains(workspace, run));
    throw error;
  }
}

/** Adds the pack's address where it is missing: a repair only names the version. */
async function withPackFile(
  request: ModpackInstallRequest,
  platforms: ContentPlatforms,
): Promise<ModpackInstallRequest> {
  const { source, versionId, downloadUrl, localFilePath } = request;
  // Returns the request as it is if the pack can already be reached, or if its source is no
  // platform that could be asked for a version.
  if (downloadUrl || localFilePath || !isContentPlatform(source)) return request;
  const version = await platforms[source].findVersion(versionId).catch((error: unknown) => {
    throw platformFailure(error);
  });
  // An answer without a version is a plain error, while a failed request was turned into a
  // retryable one above.
  if (!version) throw new Error('Failed to fetch modpack version metadata');
  const file = mainFileOf(version);
  if (!file?.url) throw new Error('Modpack version has no downloadable file');
  const { filename, url } = file;
  // The file's name replaces the one in the request, because openerFor later picks the reader by
  // its extension.
  return { ...request, filename, downloadUrl: url, versionDatePublished: version.datePublished };
}

/**
 * What opening a pack yields. It is passed on whole, so a new instance's pack isn't read a second
 * time after registration.
 */
interface OpenedPack {
  pack: Modpack;
  version: ResolvedVersion;
  iconUrl: string | undefined;
}

/** Adds a new instance to the library once its pack was read. Until then, its folder is hidden. */
function addInstance(run: InstallRun, request: ModpackInstallRequest): Promise<OpenedPack> {
  const { instanceId, signal } = run;
  const instances = getInstanceManager();
  // An id that is already in the library is refused before any folder is filled.
  if (instances.getInstance(instanceId)) throw new Error(`Instance already exists: ${instanceId}`);
  return instances.addFilledInstance(instanceId, {
    // All slow work belongs here, including the icon, because register awaits nothing and needs
    // finished values.
    async fill(folder) {
      const opened = await openPack(new PackWorkspace(folder), run, request);
      const icon = await unlessAborted(keepableIcon(opened.iconUrl), signal);
      return { opened, icon };
    },
    // The opened pack returned here becomes the result of addInstance, while the icon goes no
    // further than the registration.
    register(directory, { opened, icon }) {
      registerInstance(directory, request, { ...opened, icon });
      return opened;
    },
  });
}

/**
 * Each step needs the one before: the archive must be fetched before it is read, and the pack's
 * contents decide which game version is resolved. New instances and updates both come through
 * here, with different workspaces.
 */
async function openPack(
  workspace: PackWorkspace,
  run: InstallRun,
  request: ModpackInstallRequest,
): Promise<OpenedPack> {
  const { signal } = run;
  const platforms = getContentPlatforms();
  await workspace.fetchPack(run, request);
  const pack = await readPack(workspace.packFile, run, request);
  const version = await unlessAborted(resolvePackVersion(run, pack), signal);
  const iconUrl = await unlessAborted(findPackIcon(request, pack, platforms), signal);
  return { pack, version, iconUrl };
}

/**
 * Placing the pack comes last, so a failed download or game installation stops the run before the
 * pack's files are placed in the instance.
 */
async function installWith(
  workspace: PackWorkspace,
  run: InstallRun,
  request: ModpackInstallRequest,
  { pack, version, iconUrl }: OpenedPack,
): Promise<void> {
  const { signal } = run;
  const { packFile, newFiles } = workspace;
  const platforms = getContentPlatforms();
  // `installGameFiles` checks this, too, but only after the pack's files were downloaded.
  await assertJavaStarts(run, version);
  // Must precede collecting, which compares the pack with this instance to tell which files are
  // missing.
  const instance = await unlessAborted(openInstance(run, request, pack, platforms), signal);
  const collecting = collectPackFiles(run, pack, instance, platforms);
  const { files, missing } = await unlessAborted(collecting, signal);
  const wanted = missing.map(({ path }) => path);
  // An earlier failed attempt may have left files here, since removeRemains keeps them unless the
  // run was cancelled. They are narrowed to the paths wanted now before the download begins.
  await workspace.keepOnly(wanted);
  const gone = await downloadPackFiles(run, missing, { folder: newFiles, instance });
  await workspace.removeParts(wanted);
  // Files that the download reports as gone don't fail the installation; they are dropped from the
  // list to place. If files holds a, b and c, and c is gone, placePack gets a and b.
  const leftOut = new Set(gone.map(({ path }) => path));
  await installGameFiles(run, version);
  await runProcessorsFor(run, version, pack.minecraftVersion);
  await placePack(run, request, {
    packFile,
    pack,
    instance,
    version,
    files: files.filter(({ path }) => !leftOut.has(path)),
    folder: newFiles,
    iconUrl,
  });
}

/** First adds the player's new files to the manifest. Otherwise the pack could replace them. */
async function openInstance(
  { instanceId, instanceDir }: InstallRun,
  { source }: ModpackInstallRequest,
  pack: Modpack,
  platforms: ContentPlatforms,
): Promise<PackedInstance> {
  const { manifest } = await getContentManager().reconcileInstalling(instanceId);
  const record = getInstanceManager().getInstance(instanceId);
  // Without a record, or for a tarnpack, no projects are looked up, and the pack is matched from
  // the manifest alone.
  if (!record || source === 'tarnpack') return new PackedInstance(instanceDir, manifest, pack);
  // Entries that the pack itself brought are skipped by their origin, and so are those kept aside.
  // What remains are the player's own items, whose projects are then looked up on the pack's
  // platform.
  const players = manifest.content.filter(
    (item) => item.origin !== 'modpack' && !isKeptAside(pack, item),
  );
  const projectOf = await findProjectsOn(source, record, players, platforms);
  return new PackedInstance(instanceDir, manifest, pack, projectOf);
}

/**
 * The archive counts as a single file in the progress, so the phase goes from its start straight
 * to 1 of 1.
 */
async function readPack(
  file: string,
  { onProgress }: InstallRun,
  request: ModpackInstallRequest,
): Promise<Modpack> {
  const figures = { filesTotal: 1 };
  onProgress(phaseProgress('extracting_modpack', 'Extracting modpack...', figures));
  const open = await openerFor(file, request);
  const pack = await open(file);
  const done = { percentage: 100, filesCompleted: 1, filesTotal: 1 };
  onProgress(phaseProgress('extracting_modpack', 'Modpack extracted', done));
  return pack;
}

/**
 * Picks the reader from the source first, then the file name, then the content. "Pack.MRPACK"
 * opens as an mrpack because case is ignored. A local "pack.zip" is examined and may still be an
 * mrpack, while a downloaded "pack.zip" goes to the CurseForge reader without that check.
 */
async function openerFor(
  file: string,
  { source, filename, localFilePath }: ModpackInstallRequest,
): Promise<(file: string) => Promise<Modpack>> {
  if (source === 'tarnpack') return openTarnpack;
  if (/\.mrpack$/i.test(filename)) return openMrpack;
  // The player's own file may have any name, so its content decides.
  const isMrpack = localFilePath !== undefined && (await detectPackFormat(file)) === 'mrpack';
  return isMrpack ? openMrpack : openCurseforgePack;
}

function registerInstance(
  directory: string,
  request: ModpackInstallRequest,
  { pack, version, icon }: OpenedPack & { icon: string | undefined },
): void {
  const { instanceId, projectName, projectId, versionId, source, localFilePath } = request;
  const { name, gameType, minecraftVersion, loaderVersion, memoryMax, modLoaders, settings } = pack;
  // A local file decides several fields at once: the instance isn't linked, and its source is
  // noted as an unfinished import, which later makes removeRemains keep the archive. A memory
  // limit that the pack doesn't give stays unset; a given one is first passed through
  // affordableMemoryMb.
  getInstanceManager().registerModpackInstance({
    id: instanceId,
    directory,
    // When importing a file, the player chooses the name himself.
    name: localFilePath
      ? projectName || name
      : uniqueInstanceName(name || projectName, getInstanceManager().getInstances()),
    icon,
    versionId: version.id,
    gameType,
    minecraftVersion,
    loaderVersion,
    memoryMax: memoryMax && affordableMemoryMb(memoryMax),
    modLoaders,
    settings,
    projectId,
    modpackVersionId: versionId,
    source,
    linked: !localFilePath,
    unfinishedImport: localFilePath ? source : undefined,
  });
}

/**
 * Deletes the pack's archive after a failure, unless it is needed to finish an import. Downloaded
 * files stay for the next attempt, except after a cancelled installation.
 */
async function removeRemains(
  workspace: PackWorkspace,
  { instanceId, signal }: InstallRun,
): Promise<void> {
  if (signal.aborted) await workspace.removeNewFiles();
  // Read afresh, since this same run may have registered the instance. If there is no record, the
  // archive is deleted too.
  const record = getInstanceManager().getInstance(instanceId);
  if (!record?.unfinishedImport) await removeAll(workspace.packFile);
}
