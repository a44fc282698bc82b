/*
 * Exports an instance as a zip with a manifest, an optional icon and an overrides folder. The flow
 * is: refuse instances that can't be exported, ask Modrinth about the chosen items, then take the
 * files lock and do the rest under it. There each tracked item becomes a pointer, is reported as
 * missing, or falls back to being copied like an untracked file. All names are checked before the
 * zip is written, so a refusal leaves no pack.
 */
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { PlatformItem } from '../../../bridge/content-platforms.ts';
import type { ProjectVersion } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import type { ExportResult, TarnpackExportOptions } from '../../../bridge/records/pack-export.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { hashFile } from '../../base/files/hash.ts';
import { assertSafeArchivePath, pathKey } from '../../base/files/safe-paths.ts';
import { statusOf } from '../../base/files/status.ts';
import { writeZip, type ZipWriteEntry } from '../../base/files/zip-write.ts';
import { createLimiter } from '../../base/limiter.ts';
import { itemPath } from '../../content/manager/content-folders.ts';
import { loadContentManifest } from '../../content/manager/content-manifest.ts';
import { packFileState } from '../../content/packs/pack-document.ts';
import {
  TARNPACK_MANIFEST,
  TARNPACK_OVERRIDES,
  type TarnpackFile,
  type TarnpackManifest,
} from '../../content/packs/tarnpack-manifest.ts';
import { getModrinthClient } from '../../content/platforms/modrinth-client.ts';
import { fileWithHash } from '../../content/platforms/version-choice.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { withFilesLock } from '../../core/instance-lock.ts';
import { VERSION } from '../../core/version.ts';
import { exportIcon } from './export-icon.ts';
import {
  exportBlockReason,
  isJunk,
  isPointerItem,
  offeredFolders,
  offeredIn,
  signInsOf,
} from './export-tree.ts';
import { log } from './modpack.ts';

/**
 * Bounds how many files are read for hashing at the same time.
 */
const HASHED_AT_ONCE = 8;

/**
 * Writes an instance into a pack. Files that a platform has are only named in it, all others are
 * copied. The caller makes sure that no content is added meanwhile.
 */
export async function writeTarnpack(
  instance: InstanceRecord,
  file: string,
  options: TarnpackExportOptions,
): Promise<ExportResult> {
  const reason = exportBlockReason(instance);
  if (reason) return { success: false, skipped: [], error: reason };
  const selected = new Set(options.selectedPaths);
  // Modrinth is asked before the files are locked, since its answer may take a while.
  const versions = await askModrinth(chosenItems(instance, selected));
  return withFilesLock(instance.id, () =>
    writeFiles(instance, file, { options, selected, versions }),
  );
}

interface Contents {
  options: TarnpackExportOptions;
  selected: ReadonlySet<string>;
  /** The versions that were found on Modrinth, by id. */
  versions: ReadonlyMap<string, ProjectVersion>;
}

async function writeFiles(
  instance: InstanceRecord,
  file: string,
  { options, selected, versions }: Contents,
): Promise<ExportResult> {
  const { pointers, skipped } = await collectPointers(instance, { selected, versions });
  // Pointers must be known first, since every other chosen file is copied. An item that pointTo
  // calls "changed" is not in this set, so it stays among the held files.
  const pointed = new Set(pointers.map(({ item }) => pathKey(item.filePath)));
  const held = (await listFiles(instance.directory, selected)).filter(
    (each) => !pointed.has(pathKey(each)),
  );
  const names = [...held, ...pointers.map(({ file: { path: name } }) => name)];
  // Held files are checked by their path in the instance and pointers by their path in the pack,
  // because those are the names that an import would have to create.
  const refused = names.find((name) => !isImportable(name));
  if (refused) return { success: false, skipped: [], error: refused, code: 'FILE_NAME' };
  const picture = await exportIcon(options.icon ?? instance.icon);
  const files = pointers.map((pointer) => pointer.file);

  const manifest = describe(instance, options, { files, icon: picture?.icon });
  const entries: ZipWriteEntry[] = [
    { kind: 'data', dest: TARNPACK_MANIFEST, data: Buffer.from(JSON.stringify(manifest, null, 2)) },
  ];
  // Only an icon of kind "file" has bytes. A URL or a built-in name stands in the manifest alone.
  if (picture?.bytes) {
    entries.push({ kind: 'data', dest: picture.icon.value, data: picture.bytes });
  }
  for (const each of held) {
    const src = path.join(instance.directory, each);
    entries.push({ kind: 'file', src, dest: `${TARNPACK_OVERRIDES}/${each}` });
  }
  await writeZip(entries, file);
  log.info(
    `Exported ${instance.id} to ${file}: ${files.length} pointers, ${held.length} overrides, ` +
      `${skipped.length} skipped`,
  );
  return { success: true, path: file, skipped };
}

/** Only entries of the first two levels can be selected. A folder stands for all that it holds. */
function isChosen(filePath: string, selected: ReadonlySet<string>): boolean {
  // "saves/One/level.dat" is chosen by "saves" or by "saves/One", but not by its own full path,
  // since deeper levels are never looked up.
  const [top = '', next = ''] = filePath.split('/');
  return selected.has(top) || selected.has(`${top}/${next}`);
}

/**
 * Runs twice in an export: before the lock, to know what to ask Modrinth about, and again under
 * it, to read the content as it is then.
 */
function chosenItems(instance: InstanceRecord, selected: ReadonlySet<string>): PlatformItem[] {
  return loadContentManifest(instance.id)
    .content.filter(isPointerItem)
    .filter(({ filePath }) => isChosen(filePath, selected));
}

/**
 * The item keeps the path in the instance, which takes the file off the list of copied ones. The
 * file is what the manifest stores, with its path in the pack.
 */
interface Pointer {
  item: PlatformItem;
  file: TarnpackFile;
}

async function collectPointers(
  instance: InstanceRecord,
  { selected, versions }: Omit<Contents, 'options'>,
): Promise<{ pointers: Pointer[]; skipped: string[] }> {
  const chosen = chosenItems(instance, selected);
  const limit = createLimiter(HASHED_AT_ONCE);
  // Promise.all keeps the order of its input, so found[i] belongs to chosen[i] whichever hash is
  // done first. The filter for skipped files relies on this.
  const found = await Promise.all(
    chosen.map((item) => limit(() => pointTo(instance, item, versions))),
  );
  return {
    pointers: found.filter((pointer) => typeof pointer === 'object'),
    skipped: chosen.filter((_, i) => found[i] === 'missing').map(({ filePath }) => filePath),
  };
}

/**
 * Returns "changed" for a file that the player has changed or its author has replaced. The platform
 * doesn't offer such a file, so the pack must hold it.
 */
async function pointTo(
  instance: InstanceRecord,
  item: PlatformItem,
  versions: Contents['versions'],
): Promise<Pointer | 'missing' | 'changed'> {
  const { filePath, fileHash, enabled, contentType, source, projectId, versionId } = item;
  const place = itemPath(instance, item);
  const facts = await stat(place).catch(() => undefined);
  if (!facts) return 'missing';
  const hashes = await hashFile(place, ['sha1', 'sha512']);
  // The recorded hash may be in upper case, the computed one is in lower case. Without a recorded
  // SHA-1 there is nothing to compare, and the file goes on with the hashes just computed.
  if (fileHash.sha1 && fileHash.sha1.toLowerCase() !== hashes.sha1) {
    log.info(`Hash mismatch for ${filePath}, exporting as override`);
    return 'changed';
  }
  const { path: pathInPack } = packFileState(filePath, { enabled });
  const file: TarnpackFile = {
    path: pathInPack,
    enabled,
    contentType,
    source,
    projectId,
    versionId,
    hashes,
    size: facts.size,
  };
  // Pointers to other platforms carry ids and hashes but no download address.
  if (source !== 'modrinth') return { item, file };
  const url = addressOf(file, versions);
  if (url) return { item, file: { ...file, downloads: [url] } };
  log.info(`${filePath} was replaced on Modrinth, exporting as override`);
  return 'changed';
}

function askModrinth(items: readonly PlatformItem[]): Promise<Map<string, ProjectVersion>> {
  const ofModrinth = items.filter(({ source }) => source === 'modrinth');
  const ids = new Set(ofModrinth.map(({ versionId }) => versionId));
  return getModrinthClient().getVersionsByIds([...ids]);
}

/**
 * Returns a file's URL on Modrinth, or undefined if its author has replaced the file. If Modrinth
 * doesn't answer or has removed the version, the pack gets the file's usual URL and not the file
 * itself, which may be malware.
 */
function addressOf(
  { projectId, versionId, hashes, path: pathInPack }: TarnpackFile,
  versions: Contents['versions'],
): string | null | undefined {
  const version = versions.get(versionId);
  if (version) return fileWithHash(version, hashes.sha1)?.url;
  // The file name becomes one segment of the URL, so special characters are escaped: "a+b.jar"
  // turns into "a%2Bb.jar".
  const name = encodeURIComponent(path.posix.basename(pathInPack));
  return `${endpointTable.MODRINTH_CDN_BASE}/data/${projectId}/versions/${versionId}/${name}`;
}

async function listFiles(directory: string, selected: ReadonlySet<string>): Promise<string[]> {
  const files: string[] = [];
  // Adds all files or fails: a world that lacks some of its files is damaged. Links are followed.
  const addFolder = async (folder: string, passed: readonly string[] = []): Promise<void> => {
    const place = path.join(directory, folder);
    const real = await realpath(place);
    // Ends loops of links. The list holds only the folders on the way down to this one, so two
    // links to the same folder are both packed, while a link back to a parent stops here.
    if (passed.includes(real)) return;
    const isSecret = await signInsOf(directory, folder);
    for (const entry of await entriesOf(place)) {
      // Asked again at each level, because a link deeper down may lead to a folder with sign-ins
      // under a harmless name.
      if (isSecret(entry.name)) continue;
      const file = `${folder}/${entry.name}`;
      // The directory entry of a link is neither file nor folder, so the link's target has to be
      // looked at.
      const kind = entry.isSymbolicLink() ? await statusOf(path.join(directory, file)) : entry;
      if (kind?.isDirectory()) await addFolder(file, [...passed, real]);
      else if (kind?.isFile()) files.push(file);
    }
  };
  // Walks what is offered and not what was selected. A selected "../.." or "logs" therefore
  // matches nothing and can't bring in files.
  for (const { name: top } of await offeredFolders(directory)) {
    if (selected.has(top)) {
      await addFolder(top);
      continue;
    }
    for (const { path: entry, kind } of await offeredIn(directory, top)) {
      if (!selected.has(entry)) continue;
      if (kind === 'dir') await addFolder(entry);
      else files.push(entry);
    }
  }
  // offeredIn leaves out junk only in the second level; this filter covers what addFolder found
  // below it.
  return files.filter((file) => !isJunk(path.posix.basename(file)));
}

/** Windows forbids some names, and an import refuses them on every system. */
function isImportable(name: string): boolean {
  try {
    assertSafeArchivePath(name);
    return true;
  } catch {
    return false;
  }
}

function describe(
  { name, gameType, minecraftVersion, loaderVersion, modLoaders }: InstanceRecord,
  options: TarnpackExportOptions,
  { files, icon }: Pick<TarnpackManifest, 'files' | 'icon'>,
): TarnpackManifest {
  // JSON.stringify drops undefined properties, so a blank version, a missing icon or an empty list
  // of loaders leaves no key in the manifest.
  return {
    formatVersion: 1,
    game: 'minecraft',
    name: options.name?.trim() || name,
    version: options.version?.trim() || undefined,
    createdAt: new Date().toISOString(),
    launcherVersion: VERSION,
    minecraft: {
      gameType,
      minecraftVersion,
      loaderVersion,
      modLoaders: modLoaders?.length ? modLoaders : undefined,
    },
    icon,
    files,
  };
}
