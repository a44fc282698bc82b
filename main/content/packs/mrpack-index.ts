import { GAME_TYPE_BY_PACK_LOADER } from '../../../bridge/game-types.ts';
import type { FileHashes } from '../../../bridge/records/content.ts';
import { assertSafeArchivePath } from '../../base/files/safe-paths.ts';
import type { ZipSource } from '../../base/files/zip-archive.ts';
import { endpointTable } from '../../core/endpoints.ts';
import {
  packFileState,
  packLoader,
  readPackDocument,
  type PackFileState,
  type PackLoader,
} from './pack-document.ts';

/** Every Modrinth modpack has this file in its root folder. */
export const MRPACK_INDEX = 'modrinth.index.json';

export interface MrpackIndex {
  formatVersion: number;
  game: string;
  name: string;
  summary?: string;
  /** The pack's own version. */
  versionId: string;
  /** The versions of the game and of the loader, by name. */
  dependencies: Record<string, string>;
  files: MrpackFile[];
}

export interface MrpackFile {
  path: string;
  hashes: FileHashes;
  env?: { client?: 'required' | 'optional' | 'unsupported' };
  downloads: string[];
  fileSize?: number;
}

/** Reads what a pack says of itself, without unpacking it. */
export async function readMrpackIndex(file: ZipSource): Promise<MrpackIndex> {
  const index = await readPackDocument(file, MRPACK_INDEX);
  if (!index) throw new Error(`Invalid mrpack: missing ${MRPACK_INDEX}`);
  const { formatVersion, game, dependencies, files } = index as Partial<MrpackIndex>;
  if (formatVersion !== 1) throw new Error(`Unsupported mrpack format version: ${formatVersion}`);
  if (game !== 'minecraft') throw new Error(`Unsupported game: ${game}`);
  if (!dependencies?.minecraft) throw new Error('Invalid mrpack: missing minecraft version');
  if (!Array.isArray(files)) throw new Error('Invalid mrpack: files must be an array');
  for (const { path } of files) assertSafeArchivePath(String(path));
  return index as unknown as MrpackIndex;
}

/** Undefined for the plain game. The loader may be one that this launcher doesn't know. */
export function mrpackLoader(dependencies: MrpackIndex['dependencies']): PackLoader | undefined {
  const { minecraft, ...loaders } = dependencies;
  const named = Object.entries(loaders).flatMap(([key, version]) =>
    // The key for Fabric is "fabric-loader", and for Quilt "quilt-loader".
    version ? [packLoader(key.replace(/-loader$/, ''), version, minecraft ?? '')] : [],
  );
  return named.find(({ name }) => GAME_TYPE_BY_PACK_LOADER.has(name)) ?? named[0];
}

/** Leaves out files that only servers need. */
export function mrpackClientFiles({ files }: Pick<MrpackIndex, 'files'>): MrpackFile[] {
  return files.filter(({ env }) => env?.client !== 'unsupported');
}

/**
 * Reads the ids of a file's project and version from its address at Modrinth. A pack may name a
 * false address: to be sure of the ids, look the file up by its hash instead.
 */
export function idsInAddresses(
  addresses: readonly string[],
): { projectId: string; versionId: string } | undefined {
  const { host } = new URL(endpointTable.MODRINTH_CDN_BASE);
  for (const address of addresses) {
    const url = URL.parse(address);
    const ids = url?.host === host && /^\/data\/([^/]+)\/versions\/([^/]+)\//.exec(url.pathname);
    if (ids) return { projectId: ids[1]!, versionId: ids[2]! };
  }
  return undefined;
}

export function mrpackFileState({ path, env }: MrpackFile): PackFileState {
  return packFileState(path, { enabled: env?.client !== 'optional' });
}
