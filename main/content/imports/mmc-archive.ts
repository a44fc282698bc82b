import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { GameType } from '../../../bridge/game-types.ts';
import type { PackFilePreview } from '../../../bridge/records/pack-files.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { extractZip } from '../../base/files/zip-extract.ts';
import {
  listZipEntries,
  readZipEntries,
  readZipEntry,
  type ZipEntryInfo,
} from '../../base/files/zip-read.ts';
import { affordableMemoryMb } from '../../core/memory.ts';
import { toDataUrl } from '../icons/image-format.ts';
import { MAX_DOCUMENT_BYTES } from '../packs/pack-document.ts';
import { findInstanceIcon, imageMimeType, MAX_ICON_BYTES } from './import-icon.ts';
import { importMmcInstance } from './import-mmc.ts';
import { keepTuningArgs } from './jvm-arguments.ts';
import {
  isModFile,
  MMC_GAME_FOLDERS,
  MMC_PACK_FILE,
  MMC_SETTINGS_FILE,
  parseInstanceCfg,
  type MmcInstanceSettings,
} from './mmc-folder.ts';
import {
  analyzeMmcComponents,
  componentVersion,
  findOwnClient,
  parseMmcPack,
  type MmcAnalysis,
  type MmcPack,
} from './mmc-pack.ts';
import { getRunningImports } from './running-imports.ts';

/** What an export of MultiMC or Prism Launcher holds; undefined for any other archive. */
export async function previewMmcZip(
  file: string,
): Promise<Omit<PackFilePreview, 'format' | 'filename'> | undefined> {
  const entries = await listFiles(file);
  const prefix = findInstanceFolder(entries);
  if (prefix === undefined) return undefined;
  const { packText, settings } = await readDocuments(file, prefix);
  const pack = readPack(packText);
  if (!pack) return undefined;
  const analysis = analyzeMmcComponents(pack);
  const { mcVersion, reason } = analysis;
  const loader = loaderOf(pack, analysis);
  const icon = findIcon(entries, prefix, settings.iconKey);
  const iconBytes = icon && (await readZipEntry(file, icon));
  const iconUrl = iconBytes && toDataUrl(imageMimeType(icon)!, iconBytes);
  return {
    name: settings.name ?? '',
    minecraftVersion: mcVersion,
    ...(loader && { loader }),
    modCount: entries.filter(({ fileName }) => isModIn(prefix, fileName)).length,
    ...(iconUrl && { fallbackIconUrl: iconUrl }),
    ...(settings.hasLaunchCommand && { hasLaunchCommand: true }),
    importable: reason === undefined,
    ...(reason && { reason }),
  };
}

/** Imports an export of MultiMC or Prism Launcher; returns the instance's id once its files are there. */
export function importMmcArchive(
  file: string,
  { name, icon }: { name?: string | undefined; icon?: string | undefined } = {},
): Promise<string> {
  return getRunningImports().during(async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'quenfall-mmc-import-'));
    try {
      const prefix = findInstanceFolder(await listFiles(file));
      if (prefix === undefined) throw new Error('Not a valid MMC pack: missing instance.cfg');
      const { packText, settings } = await readDocuments(file, prefix);
      if (packText === undefined) throw new Error(`${MMC_PACK_FILE} is missing or is too large`);
      const pack = parseMmcPack(packText);
      await extractZip(file, folder);
      const instanceDir = path.join(folder, prefix);
      const { jvmArgs, memoryMax } = settings;
      return await importMmcInstance({
        pack,
        settings: {
          ...settings,
          jvmArgs: keepTuningArgs(jvmArgs),
          memoryMax: memoryMax && affordableMemoryMb(memoryMax),
        },
        instanceDir,
        name: name?.trim() || settings.name || path.basename(file),
        icon: icon || (await findInstanceIcon(instanceDir, settings.iconKey)),
      });
    } finally {
      // If this fails, the system clears its temporary folder some day.
      await removeAll(folder).catch(() => {});
    }
  });
}

async function listFiles(archive: string): Promise<ZipEntryInfo[]> {
  return (await listZipEntries(archive)).filter(({ isDirectory }) => !isDirectory);
}

/** The instance's folder in the archive, such as "Name/"; "" if its files lie at the top. */
function findInstanceFolder(entries: readonly ZipEntryInfo[]): string | undefined {
  const folders = entries
    .map(({ fileName }) => fileName)
    .filter((name) => path.posix.basename(name) === MMC_SETTINGS_FILE)
    .map((name) => name.slice(0, -MMC_SETTINGS_FILE.length));
  const depth = (folder: string): number => folder.split('/').length - 1;
  return folders.sort((a, b) => depth(a) - depth(b)).find((folder) => depth(folder) <= 1);
}

/**
 * Reads the archive's own entries, not the unpacked files: of two entries with the same name, the
 * last one would be left on the disk, while the player was shown the first one.
 */
async function readDocuments(
  file: string,
  prefix: string,
): Promise<{ packText: string | undefined; settings: MmcInstanceSettings }> {
  const names = [MMC_PACK_FILE, MMC_SETTINGS_FILE].map((name) => prefix + name);
  const files = await readZipEntries(file, names, { maxBytes: MAX_DOCUMENT_BYTES });
  const [packText, settings = ''] = names.map((name) => files.get(name)?.toString());
  return { packText, settings: parseInstanceCfg(settings) };
}

function readPack(text: string | undefined): MmcPack | undefined {
  try {
    return text === undefined ? undefined : parseMmcPack(text);
  } catch {
    return undefined;
  }
}

/**
 * Returns the pack's custom client or jar mod, even if the pack also has a loader: players should
 * know of it, since it can do anything with their account. If there is none, returns the loader.
 */
function loaderOf(
  pack: MmcPack,
  { gameType, loaderVersion = '', needsReconstruction }: MmcAnalysis,
): PackFilePreview['loader'] {
  const own = needsReconstruction && findOwnClient(pack);
  if (own) {
    const version = [own.uid, componentVersion(own)].filter(Boolean).join(' ');
    return { name: 'custom' satisfies GameType, version };
  }
  return gameType === 'vanilla' ? undefined : { name: gameType, version: loaderVersion };
}

function findIcon(
  entries: readonly ZipEntryInfo[],
  prefix: string,
  iconKey: string | undefined,
): string | undefined {
  const names = [...(iconKey ? [`${iconKey}.png`, iconKey] : []), 'icon.png'];
  return names
    .map((name) => prefix + name)
    .find((name) => {
      const entry = entries.find(({ fileName }) => fileName === name);
      return entry && entry.uncompressedSize <= MAX_ICON_BYTES && imageMimeType(name);
    });
}

function isModIn(prefix: string, file: string): boolean {
  const folder = path.posix.dirname(file);
  const isModFolder = MMC_GAME_FOLDERS.some((game) => folder === `${prefix}${game}/mods`);
  return isModFolder && isModFile(path.posix.basename(file));
}
