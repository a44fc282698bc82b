import { existsSync } from 'node:fs';
import path from 'node:path';
import type { ContentItem, ContentType } from '../../../bridge/records/content.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { pathWhen, switchedPath } from '../../../bridge/switched-off.ts';
import { findFreeName } from '../../base/files/free-name.ts';
import { isInsidePath, pathKey } from '../../base/files/safe-paths.ts';

const FOLDERS: Partial<Record<ContentType, string>> = {
  mod: 'mods',
  resourcepack: 'resourcepacks',
  shader: 'shaderpacks',
  datapack: 'datapacks',
  world: 'saves',
};

export function contentFolderFor(type: ContentType): string {
  return FOLDERS[type] ?? 'mods';
}

/** Takes a path relative to the instance folder. */
export function contentTypeFromPath(filePath: string): ContentType {
  return contentFolderType(filePath) ?? 'mod';
}

/** Undefined for a path outside the content folders, such as that of a settings file. */
export function contentFolderType(filePath: string): ContentType | undefined {
  const folder = filePath.slice(0, Math.max(0, filePath.indexOf('/')));
  const known = Object.entries(FOLDERS).find(([, name]) => name === folder);
  return known?.[0] as ContentType | undefined;
}

/** Guesses the folder from the file's name if the type is unknown. */
export function contentFolderForFile(type: ContentType | undefined, filename: string): string {
  if (type) return contentFolderFor(type);
  return filename.toLowerCase().endsWith('.zip') ? 'resourcepacks' : 'mods';
}

const ARCHIVE = /\.(?:jar|zip)$/i;

/** The name to show for a file of which nothing else is known. */
export function nameFromFilename(filename: string): string {
  return pathWhen(true, filename).replace(ARCHIVE, '');
}

/** Whether a file is a mod or a pack, judging by its name. It may lie in any folder. */
export function isArchive(filePath: string): boolean {
  return ARCHIVE.test(pathWhen(true, filePath));
}

/** Where a modpack's file may lie now: somebody may have switched it on or off. */
export function possiblePaths(filePath: string): string[] {
  // For "a.json.disabled", this leaves out "a.json": that may be a mod's own settings file.
  return [filePath, isArchive(filePath) ? switchedPath(filePath) : pathWhen(false, filePath)];
}

/** A key for a file that stays the same when it is switched on or off. */
export function contentKey(filePath: string): string {
  return pathKey(pathWhen(true, filePath));
}

/** A key that most versions of a mod or pack share. Different mods or packs may share it, too. */
export function versionlessKey(filePath: string): string {
  return contentKey(filePath).replace(/[\d.]/g, '');
}

/** The folder in which an item lies. Players sort mods into subfolders of "mods". */
export function itemContentFolder(filePath: string, type: ContentType): string {
  const root = contentFolderFor(type);
  const folder = filePath.slice(0, Math.max(0, filePath.lastIndexOf('/')));
  return folder.startsWith(`${root}/`) && !folder.includes('..') ? folder : root;
}

/** The absolute path of an item. Fails for a record that leads out of the instance. */
export function itemPath(instance: Place, item: Pick<ContentItem, 'filePath'>): string {
  const file = locate(instance, item);
  if (!file) throw new Error(`Refusing content outside the instance: ${item.filePath}`);
  return file;
}

export function isPresent(instance: Place, item: Pick<ContentItem, 'filePath'>): boolean {
  const file = locate(instance, item);
  return file !== undefined && existsSync(file);
}

/** Whether a file was deleted. False if its content folder is missing: that may have been moved. */
export function isGone(instance: Place, item: Pick<ContentItem, 'filePath'>): boolean {
  const [folder = ''] = item.filePath.split('/');
  return !isPresent(instance, item) && existsSync(path.join(instance.directory, folder));
}

type Place = Pick<InstanceRecord, 'directory'>;

function locate(
  { directory }: Place,
  { filePath }: Pick<ContentItem, 'filePath'>,
): string | undefined {
  const [root, file] = [path.resolve(directory), path.resolve(directory, filePath)];
  return file !== root && isInsidePath(file, root) ? file : undefined;
}

/** Returns the name itself if it is free in the folder, else the name with a number. */
export function freeCopyName(folder: string, filename: string): string {
  const [base, extension] = splitExtension(filename);
  const free = findFreeName(folder, filename, (copy) => `${base} (${copy})${extension}`);
  return free ?? `${base} (${Date.now()})${extension}`;
}

function splitExtension(filename: string): [base: string, extension: string] {
  const { name: base } = path.parse(pathWhen(true, filename));
  return [base, filename.slice(base.length)];
}
