import path from 'node:path';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { LIBRARIES_DIR } from '../../core/paths.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { clientJarPath } from '../../gamefiles/versions/version-folders.ts';
import { realPath } from './java-program.ts';

/** Returns the values for placeholders in processors' arguments, such as "{ROOT}". */
export function processorValues(
  { data = {}, jar }: ResolvedVersion,
  instanceDir: string,
  mcVersion: string,
): Map<string, string> {
  return new Map([
    ...Object.entries(data).map(([key, { client }]) => [key, client] as const),
    ['SIDE', 'client'],
    ['MINECRAFT_JAR', realPath(clientJarPath(jar))],
    ['MINECRAFT_VERSION', mcVersion],
    ['ROOT', realPath(instanceDir)],
    ['LIBRARY_DIR', realPath(LIBRARIES_DIR)],
  ]);
}

/**
 * An argument as the program gets it: a coordinate in square brackets stands for its file in the
 * libraries folder, and "{KEY}" for a value, which may be such a coordinate.
 */
export function substituteProcessorArg(
  arg: string,
  values: ReadonlyMap<string, string>,
  librariesDir: string,
): string {
  const fileOf = (text: string): string | undefined => {
    const coordinate = /^\[(.+)\]$/.exec(text)?.[1];
    return coordinate && libraryFile(coordinate, librariesDir);
  };
  const expand = (placeholder: string, key: string): string => {
    const value = values.get(key) ?? placeholder;
    return fileOf(value) ?? value;
  };
  return fileOf(arg) ?? arg.replace(/\{([^{}]+)\}/g, expand);
}

export function libraryFile(coordinate: string, librariesDir: string): string {
  // The folder first: a file that processors have yet to make has no real path.
  return realPath(safeJoinInside(realPath(librariesDir), mavenPath(coordinate)));
}

/** Returns an argument's path within the libraries folder, with "/" on all systems. */
export function libraryNamedBy(arg: string, librariesDir: string): string | undefined {
  if (!path.isAbsolute(arg)) return undefined;
  const relative = path.relative(realPath(librariesDir), arg);
  const isInside = relative !== '' && !relative.startsWith('..') && !path.isAbsolute(relative);
  return isInside ? relative.replaceAll(path.sep, '/') : undefined;
}
