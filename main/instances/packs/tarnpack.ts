import type { ProjectVersion } from '../../../bridge/records/content.ts';
import { readTarnpackIcon } from '../../content/packs/tarnpack-icon.ts';
import {
  readTarnpackManifest,
  TARNPACK_OVERRIDES,
  tarnpackFileState,
  type TarnpackFile,
} from '../../content/packs/tarnpack-manifest.ts';
import { fileWithHash } from '../../content/platforms/version-choice.ts';
import { lookUpVersions } from '../../content/platforms/version-lookup.ts';
import type { Modpack, PackFile } from './modpack.ts';

/** A pack that this launcher made of an instance. */
export async function openTarnpack(file: string): Promise<Modpack> {
  const manifest = await readTarnpackManifest(file);
  const { name, version = '', author = '', minecraft, settings, files } = manifest;
  const { gameType, minecraftVersion, loaderVersion, modLoaders } = minecraft;
  const isModded = gameType !== 'vanilla' && Boolean(loaderVersion);
  return {
    name,
    summary: '',
    author,
    versionNumber: version,
    icon: await readTarnpackIcon(file, manifest),
    minecraftVersion,
    gameType: isModded ? gameType : 'vanilla',
    loaderVersion: isModded ? loaderVersion : undefined,
    memoryMax: settings?.memoryMax,
    modLoaders,
    settings,
    overrideFolders: [TARNPACK_OVERRIDES],
    async collectFiles({ platforms }) {
      let failure: unknown;
      const versionOf = await lookUpVersions(files, platforms, (error) => (failure = error));
      const found = files.map((each): PackFile => {
        const version = versionOf(each);
        return { ...toPackFile(each, version), failure: version ? undefined : failure };
      });
      return { files: found, lost: [] };
    },
  };
}

/**
 * Keeps the pack's `projectId` for a file only if the platform has a file with the same SHA-1 in
 * that project, since the pack may be wrong. Such a file gets the platform's hashes: the pack's
 * SHA-512 may be that of another file. All other files keep the pack's hashes. The platform's address
 * is tried last, in case the pack's own addresses no longer work.
 */
function toPackFile(file: TarnpackFile, version: ProjectVersion | undefined): PackFile {
  const { contentType, source, projectId, versionId, hashes, size, downloads = [] } = file;
  const found = version && fileWithHash(version, hashes.sha1);
  const isGenuine =
    version?.projectId === projectId && found?.hashes.sha1 === hashes.sha1.toLowerCase();
  return {
    ...tarnpackFileState(file),
    contentType,
    urls: [...new Set([...downloads, found?.url ?? ''])].filter(Boolean),
    size,
    source,
    ...(isGenuine
      ? { hashes: found.hashes, projectId, versionId, version }
      : { hashes, projectId: '', versionId: '', namedProjectId: projectId }),
  };
}
