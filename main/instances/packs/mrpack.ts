/*
 * Turns a Modrinth pack archive into the `Modpack` that the rest of the installation works with.
 * The index is read once, when the pack is opened, and `collectFiles` later builds its list from
 * that same index. Each client file first gets its path, addresses and hashes from the index, then
 * its project and version if Modrinth recognises the hash. A first installation can go on without
 * that lookup, but an update can't.
 */
import { isSwitchedOff } from '../../../bridge/switched-off.ts';
import { errorMessage } from '../../base/errors.ts';
import { contentTypeFromPath } from '../../content/manager/content-folders.ts';
import {
  idsInAddresses,
  mrpackClientFiles,
  mrpackFileState,
  mrpackLoader,
  readMrpackIndex,
  type MrpackFile,
} from '../../content/packs/mrpack-index.ts';
import {
  gameTypeOfLoader,
  log,
  platformFailure,
  type CollectTools,
  type Modpack,
  type PackFile,
} from './modpack.ts';

/** A modpack in Modrinth's format. */
export async function openMrpack(file: string): Promise<Modpack> {
  const index = await readMrpackIndex(file);
  const { name, summary = '', versionId, dependencies } = index;
  const loader = mrpackLoader(dependencies);
  return {
    name,
    summary,
    author: '',
    versionNumber: versionId,
    icon: undefined,
    minecraftVersion: dependencies.minecraft!,
    gameType: gameTypeOfLoader(loader),
    loaderVersion: loader?.version,
    // "server-overrides" are for servers only.
    overrideFolders: ['overrides', 'client-overrides'],
    async collectFiles(tools) {
      const files = mrpackClientFiles(index).map(toPackFile);
      // `lost` stays empty because a file that Modrinth doesn't recognise is still returned in
      // `files`, with the addresses from the index.
      return { files: await identify(files, tools), lost: [] };
    },
  };
}

function toPackFile(file: MrpackFile): PackFile {
  const { hashes = {}, downloads = [], fileSize = 0 } = file;
  const state = mrpackFileState(file);
  return {
    ...state,
    isOptional: file.env?.client === 'optional' && !isSwitchedOff(file.path),
    contentType: contentTypeFromPath(state.path),
    urls: downloads,
    hashes,
    size: fileSize,
    source: 'modrinth',
    projectId: '',
    versionId: '',
    namedProjectId: idsInAddresses(downloads)?.projectId,
  };
}

/** The pack only says where its files are; Modrinth knows by their hashes what they are. */
async function identify(
  files: PackFile[],
  { platforms: { modrinth }, isUpdate }: CollectTools,
): Promise<PackFile[]> {
  // `flatMap` drops the empty arrays, so files without a SHA-512 aren't sent.
  const hashes = files.flatMap(({ hashes: { sha512 } }) => sha512 ?? []);
  if (hashes.length === 0) return files;
  try {
    const versions = await modrinth.batchGetVersionsFromHashes(hashes, 'sha512');
    return files.map((file) => {
      const version = versions.get(file.hashes.sha512 ?? '');
      if (!version) return file;
      return { ...file, version, projectId: version.projectId, versionId: version.id };
    });
  } catch (error) {
    // An update matches files with the instance by project too, since a mod's new version may have
    // another path. Without the lookup only paths would be left to compare.
    if (isUpdate) throw platformFailure(error);
    log.warn('Failed to resolve Modrinth metadata:', errorMessage(error));
    return files;
  }
}
