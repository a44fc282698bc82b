import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { ContentManifest, ContentType } from '../../../bridge/records/content.ts';
import type { UnmanagedFile } from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { errorCode } from '../../base/errors.ts';
import { pathKey } from '../../base/files/safe-paths.ts';
import { walkDirectory } from '../../base/files/walk.ts';
import { contentFolderFor } from './content-folders.ts';
import { log } from './content-tools.ts';

/**
 * Where to look, and how deep: some loaders also read mods from subfolders, and players keep mods
 * there that they don't use. Worlds are managed apart.
 */
const UNMANAGED_SCAN_DIRS: { type: ContentType; extension: string; maxDepth: number }[] = [
  { type: 'mod', extension: '.jar', maxDepth: 3 },
  { type: 'resourcepack', extension: '.zip', maxDepth: 0 },
  { type: 'shader', extension: '.zip', maxDepth: 0 },
  { type: 'datapack', extension: '.zip', maxDepth: 0 },
];

/** The files in an instance's content folders that its manifest doesn't list. */
export function scanRawUnmanagedFiles(
  { directory }: Pick<InstanceRecord, 'directory'>,
  { content }: Pick<ContentManifest, 'content'>,
): Promise<UnmanagedFile[]> {
  const known = new Set(content.map(({ filePath }) => pathKey(filePath)));
  return scanUnmanagedFiles(directory, known, (message, error) => log.warn(message, error));
}

async function scanUnmanagedFiles(
  directory: string,
  known: ReadonlySet<string>,
  onWarn: (message: string, error?: unknown) => void,
): Promise<UnmanagedFile[]> {
  const found: UnmanagedFile[] = [];
  for (const { type, extension, maxDepth } of UNMANAGED_SCAN_DIRS) {
    const folder = contentFolderFor(type);
    const root = path.join(directory, folder);
    if (!existsSync(root)) continue;
    for (const relative of await walkDirectory(root, { maxDepth, onWarn })) {
      const filePath = `${folder}/${relative}`;
      const filename = path.posix.basename(relative);
      if (known.has(pathKey(filePath)) || !hasExtension(relative, extension)) continue;
      // On a drive formatted for Windows, a Mac puts a file "._a.jar" beside "a.jar".
      if (filename.startsWith('._')) continue;
      const size = await sizeOf(path.join(root, relative), onWarn);
      if (size === undefined) continue;
      found.push({ filename, filePath, size, contentType: type });
    }
  }
  return found;
}

function hasExtension(name: string, extension: string): boolean {
  return pathWhen(true, name).toLowerCase().endsWith(extension);
}

/** Undefined for a file that is gone meanwhile. */
async function sizeOf(
  file: string,
  onWarn: (message: string, error?: unknown) => void,
): Promise<number | undefined> {
  try {
    return (await stat(file)).size;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    onWarn(`Failed to stat ${file}, including with size 0:`, error);
    return 0;
  }
}
