/*
 * Finds out which format a pack file has and reads a short preview of it without unpacking it. The
 * entry names in the archive choose the format, and the format chooses the reader in PREVIEWS. An
 * archive without a marker goes to previewMmcZip instead, which alone can answer that the file is
 * no pack. previewPackFile then adds the fields that don't depend on a reader's result.
 */
import path from 'node:path';
import type { PackFileFormat, PackFilePreview } from '../../../bridge/records/pack-files.ts';
import { listZipEntries } from '../../base/files/zip-read.ts';
import { previewMmcZip } from '../imports/mmc-archive.ts';
import {
  CURSEFORGE_MANIFEST,
  curseforgePrimaryLoader,
  readCurseforgeManifest,
} from './curseforge-manifest.ts';
import { MRPACK_INDEX, mrpackLoader, readMrpackIndex } from './mrpack-index.ts';
import { readTarnpackIcon } from './tarnpack-icon.ts';
import { readTarnpackManifest, TARNPACK_MANIFEST } from './tarnpack-manifest.ts';

/** The files by which formats are recognised. If an archive has several, the first counts. */
const MARKERS: [name: string, format: PackFileFormat][] = [
  [TARNPACK_MANIFEST, 'tarnpack'],
  [MRPACK_INDEX, 'mrpack'],
  [CURSEFORGE_MANIFEST, 'curseforge'],
];

type Preview = Omit<PackFilePreview, 'format' | 'importable' | 'filename'>;

/** An archive without any marker may be an export of MultiMC or Prism Launcher. */
export async function detectPackFormat(file: string): Promise<PackFileFormat> {
  const names = new Set((await listZipEntries(file)).map(({ fileName }) => fileName));
  // The order of MARKERS decides, not that of the archive: a file with both a tarnpack manifest
  // and an mrpack index counts as a tarnpack.
  return MARKERS.find(([name]) => names.has(name))?.[1] ?? 'mmc';
}

/** Reads what a pack says of itself. Null if the archive is no pack; fails if it is damaged. */
export async function previewPackFile(file: string): Promise<PackFilePreview | null> {
  const format = await detectPackFormat(file);
  const filename = path.basename(file);
  if (format !== 'mmc') {
    return { ...(await PREVIEWS[format](file)), format, importable: true, filename };
  }
  const preview = await previewMmcZip(file);
  // An export with an empty name takes that of its file, so "my-pack.zip" becomes "my-pack". Here
  // importable comes from the preview itself, unlike above.
  return preview
    ? { ...preview, name: preview.name || path.parse(file).name, format, filename }
    : null;
}

/**
 * The key type leaves out mmc, so a new marked format doesn't compile until it has a reader here.
 */
const PREVIEWS: Record<Exclude<PackFileFormat, 'mmc'>, (file: string) => Promise<Preview>> = {
  async tarnpack(file) {
    const manifest = await readTarnpackManifest(file);
    // A loader is shown only if the game type isn't vanilla and a version is given; otherwise it
    // stays undefined.
    const { gameType, minecraftVersion, loaderVersion } = manifest.minecraft;
    return {
      name: manifest.name,
      author: manifest.author,
      minecraftVersion,
      loader:
        gameType !== 'vanilla' && loaderVersion
          ? { name: gameType, version: loaderVersion }
          : undefined,
      modCount: manifest.files.length,
      fallbackIconUrl: await readTarnpackIcon(file, manifest),
    };
  },
  async mrpack(file) {
    const { name, summary, dependencies, files } = await readMrpackIndex(file);
    return {
      name,
      summary,
      minecraftVersion: dependencies.minecraft!,
      loader: mrpackLoader(dependencies),
      modCount: files.length,
    };
  },
  async curseforge(file) {
    const manifest = await readCurseforgeManifest(file);
    const { name = '', author, minecraft, files, image } = manifest;
    return {
      name,
      author,
      minecraftVersion: minecraft.version,
      loader: curseforgePrimaryLoader(manifest),
      modCount: files.length,
      fallbackIconUrl: image,
    };
  },
};
