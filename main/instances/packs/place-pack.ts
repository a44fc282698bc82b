import { existsSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem, ContentManifest, ModpackLink } from '../../../bridge/records/content.ts';
import type { ModpackInstallRequest } from '../../../bridge/records/installation.ts';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { pathWhen, switchedPath } from '../../../bridge/switched-off.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { removeAll, renameFile } from '../../base/files/held-files.ts';
import { mergeFolder } from '../../base/files/merge-folder.ts';
import { pathKey } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import {
  contentFolderType,
  contentKey,
  versionlessKey,
} from '../../content/manager/content-folders.ts';
import { saveContentManifest } from '../../content/manager/content-manifest.ts';
import { keepInUse } from '../../content/manager/packs-in-use.ts';
import { loadWithRenamedFiles } from '../../content/manager/renamed-files.ts';
import type { ProjectRef } from '../../content/platforms/project-lookup.ts';
import { withInstanceLock } from '../../core/instance-lock.ts';
import { InstallError } from '../../gamefiles/downloads/install-failure.ts';
import type { InstallRun } from '../install/install-job.ts';
import { phaseProgress } from '../install/phase-progress.ts';
import { getInstanceManager } from '../records/instance-manager.ts';
import { describePackFile, log, type Modpack, type PackFile } from './modpack.ts';
import { removeOldFiles, type HeldFiles } from './old-files.ts';
import { isReplaced } from './pack-downloads.ts';
import { unpackOverrides, type Override } from './pack-overrides.ts';
import { unpackWorld } from './pack-worlds.ts';
import { PackedInstance } from './packed-instance.ts';

/** A version of a pack whose files are all downloaded. */
export interface PreparedPack {
  packFile: string;
  pack: Modpack;
  /** The instance as it was when the files were collected. */
  instance: PackedInstance;
  version: ResolvedVersion;
  files: PackFile[];
  /** What was downloaded, in the layout of the instance's folder. */
  folder: string;
  iconUrl: string | undefined;
}

/**
 * Puts a prepared pack into its instance. Until `beginChange`, the instance stays as it was, but may
 * get new worlds: these can be too large for the disk. After that, only the disk can make this fail.
 */
export function placePack(
  run: InstallRun,
  request: ModpackInstallRequest,
  prepared: PreparedPack,
): Promise<void> {
  const { instanceId, instanceDir, onProgress } = run;
  return withInstanceLock(instanceId, async () => {
    onProgress(phaseProgress('copying_overrides', 'Copying modpack files...'));
    // During the download, the player may have switched a mod on or off, or added a world.
    const record = getInstanceManager().getInstance(instanceId)!;
    const manifest = await loadWithRenamedFiles(record);
    const instance = new PackedInstance(
      instanceDir,
      manifest,
      prepared.pack,
      prepared.instance.projectOf,
    );
    // If the content manifest is lost, only the instance's record still names the old pack version.
    const versionBefore = instance.versionId ?? record.modpackInfo?.versionId;
    const overrides = await unpackOverrides(prepared.packFile, prepared.pack, instance, {
      folder: prepared.folder,
      isRepair: versionBefore === request.versionId,
      signal: run.signal,
    });
    await assertLinksLead(prepared.folder, instanceDir);
    const now = new Date().toISOString();
    const chosen = instance.choose(prepared.files);
    const chosenPaths = new Set(chosen.map((file) => file.path));
    for (const file of prepared.files) {
      if (!chosenPaths.has(file.path)) await removeAll(path.join(prepared.folder, file.path));
    }
    const worlds = new Map<PackFile, ContentItem>();
    for (const file of chosen) {
      const world = await unpackWorld(file, { folder: prepared.folder, instanceDir, now });
      if (!world) continue;
      worlds.set(file, world);
      // Listed at once: if the installation breaks off, the next one must not bring the world again.
      manifest.content.push(world);
      saveContentManifest(instanceId, manifest);
    }
    run.beginChange();
    // The record is saved first: after a power cut, a repair goes on with this version.
    updateRecord(request, prepared, manifest.modpackLink);
    const files = chosen.filter((file) => !worlds.has(file));
    const places = files.map((file) => instance.placeOf(file));
    for (const [i, place] of places.entries()) {
      const downloaded = path.join(prepared.folder, files[i]!.path);
      const isMisplaced = place !== files[i]!.path && existsSync(downloaded);
      if (isMisplaced) await renameFile(downloaded, path.join(prepared.folder, place));
    }
    const content: ContentItem[] = [];
    for (const [i, filePath] of places.entries()) {
      // If another file of the pack lies there, this entry would describe the wrong file.
      if (await isReplaced(files[i]!, path.join(prepared.folder, filePath))) continue;
      content.push(describePackFile(files[i]!, { filePath, now }));
    }
    saveContentManifest(instanceId, whilePlacing(manifest, instance, { content, overrides }));
    for (const place of places) {
      if (!existsSync(path.join(prepared.folder, place))) await switchTo(place, instance);
    }
    const held = await removeOldFiles(instance, [
      ...places,
      ...overrides.map(({ place }) => place),
    ]);
    const left = await mergeFolder(prepared.folder, instanceDir);
    if (left.length > 0)
      log.warn('What the instance has stands in the way of files or folders:', left);
    onProgress(phaseProgress('copying_overrides', 'Files copied', { percentage: 100 }));

    onProgress(phaseProgress('building_manifest', 'Building instance manifest...'));
    const taken = new Set(places.map(pathKey));
    const players = instance.playersItems
      .filter(({ filePath }) => !taken.has(pathKey(filePath)))
      .map((item) => ({ ...item, origin: 'user' as const }));
    const overrideFiles = [...overrides.map(({ filePath }) => filePath), ...held.overrides];
    saveContentManifest(instanceId, {
      schemaVersion: 1,
      content: [...content, ...held.items, ...players, ...worlds.values()],
      modpackLink: linkTo(prepared, request, {
        now,
        overrideFiles: [...new Set(overrideFiles)],
        before: manifest.modpackLink,
      }),
    });
    await keepInUse(instanceDir, findReplacements(instance, [...content, ...overrides], held));
    getInstanceManager().updateInstance(instanceId, { unfinishedImport: undefined });
    onProgress(phaseProgress('building_manifest', 'Manifest built', { percentage: 100 }));
  });
}

/**
 * Fails where a new folder would take the place of a link that leads nowhere: what belongs there may
 * lie on a drive that is away.
 */
async function assertLinksLead(source: string, target: string): Promise<void> {
  for (const entry of await entriesOf(source)) {
    if (!entry.isDirectory()) continue;
    const place = path.join(target, entry.name);
    if (await statusOf(place)) {
      await assertLinksLead(path.join(source, entry.name), place);
    } else if ((await readlink(place).catch(() => undefined)) !== undefined) {
      const failure = { reason: 'dead_link', retryable: true, detail: place } as const;
      throw new InstallError(`This link leads nowhere: ${place}`, failure);
    }
  }
}

/**
 * The manifest while files are being placed. After a power cut, it still tells which files are the
 * pack's, and which of them were switched on or off by the player, not by the pack's author.
 */
function whilePlacing(
  manifest: ContentManifest,
  instance: PackedInstance,
  { content, overrides }: { content: readonly ContentItem[]; overrides: readonly Override[] },
): ContentManifest {
  const { awayFromModpack = [], modpackLink } = manifest;
  const next = new Map(content.map((item) => [contentKey(item.filePath), item.packEnabled]));
  const { oldOverrides } = instance;
  const old = new Set(oldOverrides);
  // A file that was already there may be the player's own.
  const added = overrides.filter(({ filePath, isNew }) => {
    const before = switchedPath(filePath);
    return isNew || (old.has(before) && instance.find(before) === before);
  });
  const overrideFiles = [...oldOverrides, ...added.map(({ filePath }) => filePath)];
  return {
    ...manifest,
    content: manifest.content.map((item) => {
      const isPlayersChoice = item.enabled !== item.packEnabled;
      const packEnabled = next.get(contentKey(item.filePath));
      if (isPlayersChoice || packEnabled === undefined) return item;
      // The file is renamed later. Until then, its present state would seem to be the player's choice.
      return { ...item, enabled: packEnabled, packEnabled };
    }),
    awayFromModpack: [...awayFromModpack, ...content],
    ...(modpackLink && { modpackLink: { ...modpackLink, overrideFiles } }),
  };
}

/** Renames a file that the instance already has, if it must be switched on or off. */
async function switchTo(place: string, instance: PackedInstance): Promise<void> {
  const { folder } = instance;
  const before = instance.find(place);
  if (before && before !== place) {
    await renameFile(path.join(folder, before), path.join(folder, place));
  }
}

type PlacedFile = Pick<ContentItem, 'filePath'> & Partial<ProjectRef>;

/** What the new version has in place of resource packs and shaders that are deleted or in `held`. */
function findReplacements(
  { folder, packItems, oldOverrides }: PackedInstance,
  files: readonly PlacedFile[],
  held: HeldFiles,
): [before: string, after: string][] {
  const placed: PlacedFile[] = [...packItems, ...oldOverrides.map((filePath) => ({ filePath }))];
  const old = placed.filter(isUsedByName);
  const known = new Set(old.map(({ filePath }) => contentKey(filePath)));
  const added = files.filter((file) => isUsedByName(file) && !known.has(contentKey(file.filePath)));
  const outdated = new Set([...held.items.map(({ filePath }) => filePath), ...held.overrides]);
  const isThere = ({ filePath }: PlacedFile): boolean =>
    !outdated.has(filePath) &&
    [true, false].some((isOn) => existsSync(path.join(folder, pathWhen(isOn, filePath))));
  return old.flatMap((file) => {
    const { filePath, source, projectId } = file;
    if (isThere(file)) return [];
    const next =
      added.find(
        (other) => projectId && other.projectId === projectId && other.source === source,
      ) ?? added.find((other) => versionlessKey(other.filePath) === versionlessKey(filePath));
    return next ? [[filePath, next.filePath]] : [];
  });
}

/**
 * Whether the game's settings can list a file by its name. Files in subfolders are only parts of an
 * unpacked resource pack or shader, and there may be thousands of them.
 */
function isUsedByName({ filePath }: PlacedFile): boolean {
  const type = contentFolderType(filePath);
  return (type === 'resourcepack' || type === 'shader') && filePath.split('/').length === 2;
}

function linkTo(
  { pack, iconUrl }: PreparedPack,
  request: ModpackInstallRequest,
  {
    now,
    overrideFiles,
    before,
  }: { now: string; overrideFiles: string[]; before: ModpackLink | undefined },
): ModpackLink {
  const { instanceId, source, projectId, versionId, versionDatePublished } = request;
  const { name, versionNumber, author, summary } = pack;
  const icon = getInstanceManager().getInstance(instanceId)?.icon;
  return {
    ...(staysLinked(request, before)
      ? { status: 'linked' }
      : { status: 'unlinked', unlinkedAt: before?.unlinkedAt ?? now }),
    source,
    projectId,
    versionId,
    name,
    versionNumber,
    author,
    summary,
    // A data URL would swell the manifest. Its picture is already stored as the instance's icon.
    iconUrl: (iconUrl?.startsWith('data:') ? icon : iconUrl) ?? before?.iconUrl,
    installedAt: before?.installedAt ?? now,
    updatedAt: now,
    overrideFiles,
    versionDatePublished,
  };
}

function updateRecord(
  request: ModpackInstallRequest,
  { pack, version }: PreparedPack,
  before: ModpackLink | undefined,
): void {
  const { instanceId, projectId, versionId, source } = request;
  const { gameType, minecraftVersion, loaderVersion } = pack;
  getInstanceManager().updateInstance(instanceId, {
    versionId: version.id,
    gameType,
    minecraftVersion,
    loaderVersion,
    modpackInfo: staysLinked(request, before) ? { projectId, versionId, source } : undefined,
  });
}

/** Returns false for a pack from a local file, and for a pack that the player has unlinked. */
function staysLinked(
  { localFilePath }: ModpackInstallRequest,
  before: ModpackLink | undefined,
): boolean {
  return !localFilePath && before?.status !== 'unlinked';
}
