import { lstatSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { entriesOf } from '../../base/files/folder-entries.ts';
import { MAX_DOCUMENT_BYTES, MAX_TEXT_LENGTH } from '../packs/pack-document.ts';
import { parseJvmArgs } from './jvm-arguments.ts';
import { parseIniLike } from './key-value-text.ts';
import { parseMmcPack, type MmcPack } from './mmc-pack.ts';

export const MMC_SETTINGS_FILE = 'instance.cfg';
export const MMC_PACK_FILE = 'mmc-pack.json';
/** Where the game of an instance lies; the first one that is there counts. */
export const MMC_GAME_FOLDERS = ['.minecraft', 'minecraft'];

/** The settings in "instance.cfg" that an import reads. */
export interface MmcInstanceSettings extends Pick<
  InstanceRecord,
  'memoryMax' | 'jvmArgs' | 'modLoaders'
> {
  name?: string;
  iconKey?: string;
  /** A command is set to run before the game. It isn't imported: it could do anything. */
  hasLaunchCommand?: boolean;
}

export interface MmcInstance {
  settings: MmcInstanceSettings;
  pack: MmcPack;
}

/** Fails when a file is missing or makes no sense. */
export async function readMmcInstance(folder: string): Promise<MmcInstance> {
  const read = (name: string): Promise<string> => readDocument(path.join(folder, name));
  return {
    settings: parseInstanceCfg(await read(MMC_SETTINGS_FILE)),
    pack: parseMmcPack(await read(MMC_PACK_FILE)),
  };
}

/** Fails if the file is too large: a stranger's instance could otherwise take all memory. */
export async function readDocument(file: string): Promise<string> {
  if ((await stat(file)).size > MAX_DOCUMENT_BYTES) throw new Error(`${file} is too large`);
  return readFile(file, 'utf8');
}

export function parseInstanceCfg(text: string): MmcInstanceSettings {
  const values = parseIniLike(text);
  const isOn = (key: string): boolean => values.get(key) === 'true';
  const [name, iconKey] = [
    values.get('name')?.trim().slice(0, MAX_TEXT_LENGTH),
    values.get('iconKey'),
  ];
  const memoryMax = isOn('OverrideMemory')
    ? Number.parseInt(values.get('MaxMemAlloc') ?? '', 10)
    : 0;
  const modLoaders = isOn('OverrideModDownloadLoaders')
    ? parseLoaderList(values.get('ModDownloadLoaders'))
    : [];
  return {
    ...(name && { name }),
    ...(iconKey && { iconKey }),
    ...(isOn('OverrideJavaArgs') && parseJvmArgs(values.get('JvmArgs'))),
    // In the other launcher, too, this counts for more than a limit among the arguments.
    ...(memoryMax > 0 && { memoryMax }),
    ...(modLoaders.length > 0 && { modLoaders }),
    ...(isOn('OverrideCommands') && { hasLaunchCommand: Boolean(values.get('PreLaunchCommand')) }),
  };
}

/** A link to a drive that is away counts, too. Fails if the disk gives no answer. */
export function findMmcGameDir(instanceDir: string): string | undefined {
  const folders = MMC_GAME_FOLDERS.map((name) => path.join(instanceDir, name));
  return folders.find((folder) => lstatSync(folder, { throwIfNoEntry: false }));
}

/** Counts switched-off mods, too. 0 when there is no game folder. */
export async function countMods(gameDir: string | undefined): Promise<number> {
  if (!gameDir) return 0;
  const entries = await entriesOf(path.join(gameDir, 'mods')).catch(() => []);
  return entries.filter((entry) => !entry.isDirectory() && isModFile(entry.name)).length;
}

export function isModFile(name: string): boolean {
  return /\.jar(?:\.disabled)?$/i.test(name);
}

function parseLoaderList(value = ''): string[] {
  try {
    // The whole value may be quoted: then the quotes in it have a backslash.
    const loaders: unknown = JSON.parse(value.replaceAll('\\"', '"'));
    if (!Array.isArray(loaders)) return [];
    return loaders.filter((loader) => typeof loader === 'string' && loader.trim() !== '');
  } catch {
    // Without the list, searches for mods go by the instance's own loader.
    return [];
  }
}
