/*
 * Turns the add-on records of the CurseForge app into the content manifest of an imported
 * instance. It indexes the files in the instance's content folders, looks up each add-on's file in
 * that index, and makes an item only for an add-on whose file is found. The files must therefore
 * be copied before this runs. Since any field of a record may be missing, each one has a fallback
 * or is left out of the item.
 */
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff, pathWhen } from '../../../bridge/switched-off.ts';
import { contentTypeFromPath, nameFromFilename } from '../manager/content-folders.ts';
import { emptyContentManifest, saveContentManifest } from '../manager/content-manifest.ts';
import {
  CURSEFORGE_DEPENDENCY_TYPES,
  CURSEFORGE_RELEASE_TYPES,
} from '../platforms/curseforge-records.ts';

/** Something that the CurseForge app has installed. Any field may be missing or null. */
export interface CurseforgeAddon {
  addonID?: number | null;
  name?: string | null;
  installedFile?: InstalledFile | null;
}

interface InstalledFile {
  id?: number | null;
  fileName?: string | null;
  fileNameOnDisk?: string | null;
  /** `type` (in the app's files) or `algo` (in the platform's data) is 1 for SHA-1, 2 for MD5. */
  hashes?: { type?: number; algo?: number; value?: string }[] | null;
  fileFingerprint?: number | null;
  fileLength?: number | null;
  gameVersions?: string[] | null;
  releaseType?: number | null;
  dependencies?: { modId?: number; addonId?: number; relationType?: number }[] | null;
}

/**
 * Only direct entries of these folders are indexed, so an add-on whose file lies elsewhere gets no
 * item. The order matters too: see `indexFiles`.
 */
const CONTENT_FOLDERS = ['mods', 'resourcepacks', 'shaderpacks'];

/** Saves what the CurseForge app knew of the copied files, so that they can be updated here. */
export async function writeCurseforgeAppManifest(
  instance: InstanceRecord,
  addons: readonly CurseforgeAddon[],
): Promise<void> {
  const files = await indexFiles(instance.directory);
  const now = new Date().toISOString();
  const content = addons.flatMap((addon): ContentItem[] => {
    const file = addon.installedFile ?? undefined;
    const filePath = file && findFile(file, files);
    return filePath ? [itemOf(addon, file, { filePath, instance, now })] : [];
  });
  // The items go into an empty manifest, not into one that the instance may already have.
  saveContentManifest(instance.id, { ...emptyContentManifest(), content });
}

/** Paths by file name in lower case: the app may write a name with other letter case than the disk. */
async function indexFiles(directory: string): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  for (const folder of CONTENT_FOLDERS) {
    // Most instances lack one of these folders.
    const names = await readdir(path.join(directory, folder)).catch(() => []);
    // The value keeps the letter case of the disk and has a forward slash on every platform. If
    // two folders hold the same name, the later folder wins: "Pack.zip" in both resourcepacks and
    // shaderpacks is indexed as "shaderpacks/Pack.zip".
    for (const name of names) files.set(name.toLowerCase(), `${folder}/${name}`);
  }
  return files;
}

function findFile(
  { fileNameOnDisk, fileName }: InstalledFile,
  files: ReadonlyMap<string, string>,
): string | undefined {
  // Missing, null and empty names all become `[]`, which `flatMap` drops.
  const names = [fileNameOnDisk, fileName].flatMap((name) => name?.toLowerCase() || []);
  // The order is the order of preference: the name on disk, its `pathWhen(false)` form, then the
  // same two for `fileName`. The first one in the index wins.
  const wanted = names.flatMap((name) => [name, pathWhen(false, name)]);
  return wanted.map((name) => files.get(name)).find((file) => file !== undefined);
}

function itemOf(
  { addonID, name }: CurseforgeAddon,
  file: InstalledFile,
  { filePath, instance, now }: { filePath: string; instance: InstanceRecord; now: string },
): ContentItem {
  const { gameType, minecraftVersion } = instance;
  const filename = path.posix.basename(filePath);
  // `type` takes precedence when a hash has both fields. For example, `{ algo: 2, value }` has no
  // `type`, so it is found as kind 2 and becomes the MD5.
  const hashOf = (kind: number) =>
    file.hashes?.find(({ type, algo }) => (type ?? algo) === kind)?.value;
  const [sha1, md5] = [hashOf(1), hashOf(2)];
  // A hash that is missing leaves no key behind, but a fingerprint of 0 is kept, because only null
  // and undefined are ruled out. Missing IDs become empty strings. A missing release type is
  // looked up as 1, and a number that the table lacks counts as 'release'.
  return {
    filePath,
    filename,
    contentType: contentTypeFromPath(filePath),
    name: name?.trim() || nameFromFilename(file.fileName || filename),
    projectId: String(addonID ?? ''),
    versionId: String(file.id ?? ''),
    source: 'curseforge',
    fileHash: { ...(sha1 && { sha1 }), ...(md5 && { md5 }) },
    ...(file.fileFingerprint != null && { fingerprint: file.fileFingerprint }),
    size: file.fileLength ?? 0,
    enabled: !isSwitchedOff(filename),
    origin: 'modpack',
    installedAt: now,
    updatedAt: now,
    gameVersions: file.gameVersions?.length ? file.gameVersions : [minecraftVersion],
    loaders: gameType === 'vanilla' ? [] : [gameType],
    releaseType: CURSEFORGE_RELEASE_TYPES[file.releaseType ?? 1] ?? 'release',
    dependencies: (file.dependencies ?? []).flatMap(({ modId, addonId, relationType = 0 }) => {
      // A dependency is dropped when it has no project ID, or when the table has no entry for its
      // relation type.
      const projectId = modId ?? addonId;
      const type = CURSEFORGE_DEPENDENCY_TYPES[relationType];
      return projectId && type ? [{ projectId: String(projectId), type, installed: false }] : [];
    }),
  };
}
