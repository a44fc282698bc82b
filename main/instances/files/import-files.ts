/*
 * Copies what the player picked elsewhere into a folder of an instance, under a free name. The
 * target path and the instance folder are checked once, then the sources are handled one after
 * another: each is refused, skipped as a mod already present, or copied. A failure ends up in
 * `errors` and doesn't stop the others. A copy gets its final name through `addWhenComplete`.
 */
import { copyFile, mkdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { ImportFilesResult } from '../../../bridge/records/instance-files.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorMessage } from '../../base/errors.ts';
import { makeWritable, setDate } from '../../base/files/copied-file.ts';
import { copyTrees } from '../../base/files/copy-trees.ts';
import { findFreeName } from '../../base/files/free-name.ts';
import { haveSameBytes } from '../../base/files/hash.ts';
import { isInsidePath } from '../../base/files/safe-paths.ts';
import { addWhenComplete } from '../../base/files/whole-folders.ts';
import { createLogger } from '../../base/log.ts';
import { isFolderMissing } from '../../gamefiles/missing-folder.ts';
import { modsDir } from '../records/instance-folders.ts';
import { FOLDER_MISSING } from './browse-files.ts';
import { resolveInInstance } from './instance-path.ts';

const log = createLogger('Instances/Files');

/** Copies files and folders from elsewhere into a folder of the instance. Replaces nothing. */
export async function importIntoInstance(
  instance: InstanceRecord,
  subPath: string,
  sources: readonly string[],
): Promise<ImportFilesResult> {
  const folder = resolveInInstance(instance, subPath);
  if (!folder) return { imported: 0, errors: ['invalid_path'] };
  // Has to come before `mkdir`, which would otherwise create the missing instance folder anew.
  if (isFolderMissing(instance)) return { imported: 0, errors: [FOLDER_MISSING] };
  // A failure is only logged here, since copying into a missing folder then fails for each source
  // and is reported there.
  await mkdir(folder, { recursive: true }).catch((error: unknown) =>
    log.warn('Failed to ensure import target dir:', errorMessage(error)),
  );
  const errors: string[] = [];
  const renamed: string[] = [];
  const isForMods = isInsidePath(folder, modsDir(instance));
  for (const source of sources) {
    const problem = problemOf(source, folder, instance);
    if (problem) {
      errors.push(problem);
      continue;
    }
    try {
      // The game doesn't start with the same mod twice.
      const present = path.join(folder, path.basename(source));
      // Skipped without an error, so it still counts as imported.
      if (isForMods && (await haveSameBytes(source, present))) continue;
      const name = await copyInto(folder, source);
      if (name !== path.basename(source)) renamed.push(name);
    } catch (error) {
      log.error(`Failed to import ${source}:`, error);
      errors.push(`${source}: ${errorMessage(error)}`);
    }
  }
  // Five sources with three errors give `imported: 2`. `renamed` is left out when no copy had to
  // change its name.
  return {
    imported: sources.length - errors.length,
    errors,
    ...(renamed.length > 0 && { renamed }),
  };
}

function problemOf(
  source: unknown,
  folder: string,
  { directory }: InstanceRecord,
): string | undefined {
  // The sources come from a page, so their type isn't certain at run time.
  if (typeof source !== 'string' || source.trim() === '') return 'empty source path';
  const resolved = path.resolve(source);
  // The instance folder itself counts as inside, too.
  if (isInsidePath(resolved, path.resolve(directory))) {
    return `${source}: source is inside the instance`;
  }
  // The folder would be copied into itself, without an end.
  if (isInsidePath(folder, resolved)) return `${source}: source contains the instance`;
  return undefined;
}

/** Returns the name of the copy. If the source's name is taken, a number is added to it. */
async function copyInto(folder: string, source: string): Promise<string> {
  // The root of a drive has an empty base name, hence 'imported'. A link is resolved for its
  // content, but the copy keeps the name of the link.
  const place = await addWhenComplete(
    folder,
    () => freeImportName(folder, path.basename(source) || 'imported'),
    async (destination) => copyFileOrFolder(await realpath(source), destination),
  );
  return path.basename(place);
}

async function copyFileOrFolder(source: string, destination: string): Promise<void> {
  const status = await stat(source);
  // Anything that isn't a plain file goes this way, with its links followed.
  if (!status.isFile()) return copyTrees([{ source, destination }], { followLinks: true });
  // `copyTrees` starts a thread each time. For hundreds of mods, that alone would take many seconds.
  await copyFile(source, destination);
  makeWritable(destination, status);
  setDate(destination, status);
}

function freeImportName(folder: string, name: string): string {
  // 'world.zip' splits into 'world' and '.zip', so the first numbered name is 'world (1).zip'.
  const { name: stem, ext } = path.parse(name);
  const numbered = (copy: number): string => `${stem} (${copy})${ext}`;
  // If no numbered name is found, the current time in milliseconds takes the place of the number.
  return findFreeName(folder, name, numbered, { first: 1 }) ?? `${stem}-${Date.now()}${ext}`;
}
