import { GAME_TYPE_BY_PACK_LOADER } from '../../../bridge/game-types.ts';
import type { ZipSource } from '../../base/files/zip-archive.ts';
import { packLoader, readPackDocument, type PackLoader } from './pack-document.ts';
import { namedIcon } from './tarnpack-icon.ts';

/** Every CurseForge modpack has this file in its root folder. */
export const CURSEFORGE_MANIFEST = 'manifest.json';

export interface CurseforgeManifest {
  manifestType: string;
  name?: string;
  /** The pack's own version. */
  version?: string;
  author?: string;
  /** The pack's icon: a web address or a built-in icon's name. */
  image?: string;
  minecraft: {
    version: string;
    modLoaders?: { id: string; primary?: boolean }[];
    /** MB. */
    recommendedRam?: number;
  };
  files: CurseforgeManifestFile[];
  /** The folder in the archive whose files are copied into the instance. */
  overrides?: string;
}

export interface CurseforgeManifestFile {
  projectID: number;
  fileID: number;
  required?: boolean;
}

/** Reads what a pack says of itself, without unpacking it. */
export async function readCurseforgeManifest(file: ZipSource): Promise<CurseforgeManifest> {
  const manifest = await readPackDocument(file, CURSEFORGE_MANIFEST);
  if (!manifest) throw new Error(`Invalid CurseForge modpack: missing ${CURSEFORGE_MANIFEST}`);
  const { manifestType, minecraft, files } = manifest as Partial<CurseforgeManifest>;
  if (manifestType !== 'minecraftModpack') {
    throw new Error(`Unsupported manifest type: ${manifestType}`);
  }
  if (!minecraft?.version) throw new Error('Invalid CurseForge modpack: missing minecraft version');
  if (!Array.isArray(files)) {
    throw new Error('Invalid CurseForge modpack: files must be an array');
  }
  return { ...manifest, image: namedIcon(manifest.image) } as unknown as CurseforgeManifest;
}

/** Undefined for the plain game. The loader may be one that this launcher doesn't know. */
export function curseforgePrimaryLoader({ minecraft }: CurseforgeManifest): PackLoader | undefined {
  const loaders = (minecraft.modLoaders ?? []).filter(({ id }) => /-./.test(id));
  const id = (loaders.find(({ primary }) => primary) ?? loaders[0])?.id;
  if (id === undefined) return undefined;
  const isNamed = (loader: string): boolean => id.toLowerCase().startsWith(`${loader}-`);
  const name = [...GAME_TYPE_BY_PACK_LOADER.keys()].find(isNamed) ?? id.split(/-(?=\d)/, 1)[0]!;
  const version = id.slice(name.length + 1);
  return packLoader(name, version, minecraft.version);
}
