import { isUtf8 } from 'node:buffer';
import { existsSync } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathWhen } from '../../../bridge/switched-off.ts';
import { errorCode } from '../../base/errors.ts';
import { writeBytesAtomic } from '../../base/files/atomic.ts';
import { renameFile } from '../../base/files/held-files.ts';
import { contentFolderFor } from './content-folders.ts';
import { log } from './content-tools.ts';

const RESOURCE_PACKS = `${contentFolderFor('resourcepack')}/`;
const SHADERS = `${contentFolderFor('shader')}/`;

/** The settings files in which the game and its shader mods name the packs in use. */
const NOTES = [
  // This finds the names in both lists: `resourcePacks` and `incompatibleResourcePacks`.
  { file: 'options.txt', folder: RESOURCE_PACKS, names: /(?<=")(?:[^"\\]|\\.)+(?=")/g },
  ...['optionsshaders.txt', 'config/iris.properties', 'config/oculus.properties'].map((file) => ({
    file,
    folder: SHADERS,
    names: /(?<=^shaderPack *[=:] *)\S.*$/gm,
  })),
];
/** Since Minecraft 1.13, the game puts this before the file names of resource packs. */
const OF_FILE = 'file/';

/**
 * Updates the file names of replaced resource packs and shaders in the game's settings, so that the
 * game still uses these packs. Both paths are relative to the instance's folder.
 */
export async function keepInUse(
  directory: string,
  replacements: Iterable<readonly [before: string, after: string]>,
): Promise<void> {
  const names = Array.from(
    replacements,
    ([before, after]) => [pathWhen(true, before), pathWhen(true, after)] as const,
  ).filter(([before, after]) => before !== after);
  const newNames = new Map(names);
  for (const { file, folder, names: pattern } of NOTES) {
    if (!names.some(([before]) => before.startsWith(folder))) continue;
    const follow = (name: string): string | undefined => {
      const start = name.startsWith(OF_FILE) ? OF_FILE : '';
      const after = newNames.get(folder + name.slice(start.length));
      return after && start + after.slice(folder.length);
    };
    try {
      await changeNames(path.join(directory, file), pattern, follow);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') log.warn(`Failed to bring ${file} up to date:`, error);
    }
  }
  for (const [before, after] of names) {
    if (before.startsWith(SHADERS)) await moveShaderSettings(directory, before, after);
  }
}

/** Changes only the names in a file. All other bytes stay as they are. */
async function changeNames(
  file: string,
  pattern: RegExp,
  follow: (name: string) => string | undefined,
): Promise<void> {
  // Players may share this file among instances through a link, which must stay.
  const target = await realpath(file);
  const { mode } = await stat(target);
  // A player who has made it read-only wants it to stay as it is.
  if ((mode & 0o222) === 0) return;
  const bytes = await readFile(target);
  // Old versions of the game use other encodings, whose bytes `latin1` keeps as they are.
  const encoding = isUtf8(bytes) ? 'utf8' : 'latin1';
  const text = bytes.toString(encoding);
  const changed = text.replace(pattern, (written) => {
    const name = follow(unescapeName(written));
    return name === undefined ? written : escapeName(name);
  });
  if (changed !== text)
    writeBytesAtomic(target, Buffer.from(changed, encoding), { mode: mode & 0o777 });
}

/** JSON and Java's property files escape the characters of file names in the same way. */
function unescapeName(text: string): string {
  return text.replace(/\\(?:u([\da-f]{4})|(.))/gi, (_, code?: string, letter = '') =>
    code ? String.fromCharCode(parseInt(code, 16)) : letter,
  );
}

/** Escapes all special letters, so that the name is right in any encoding. */
function escapeName(name: string): string {
  return name.replace(
    /^ |[^\w ./()+[\]-]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

/** A shader's settings lie in a file beside it. If the new shader already has some, they stay. */
async function moveShaderSettings(directory: string, before: string, after: string): Promise<void> {
  const [from, to] = [before, after].map((shader) => path.join(directory, `${shader}.txt`)) as [
    string,
    string,
  ];
  if (!existsSync(from) || existsSync(to)) return;
  await renameFile(from, to).catch((error: unknown) => log.warn(`Failed to move ${from}:`, error));
}
