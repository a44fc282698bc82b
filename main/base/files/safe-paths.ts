import path from 'node:path';
import { platformInfo } from '../platform-info.ts';
import { isReservedWindowsName } from './names.ts';

/** What Windows refuses in names, except ":", "/" and "\\". */
// oxlint-disable-next-line no-control-regex -- they are among it
const REFUSED_BY_WINDOWS = /[\u0000-\u001f<>"|?*]/g;

/**
 * Returns a relative path in its plain form: with "/" between folders, and without the "." and
 * empty parts that some programs write. A "/" at the end stays. On Windows, "_" replaces what no
 * name may have there: one such file would stop a whole archive or modpack.
 */
export function toForwardSlashes(name: string): string {
  const plain = name
    .replaceAll('\\', '/')
    .replace(/\/(?:\/|\.(?:\/|$))+/g, '/')
    .replace(/^\.\/(?!$)/, '');
  return platformInfo.isWindows ? plain.replace(REFUSED_BY_WINDOWS, '_') : plain;
}

/** Fails when a relative path from an archive or a document could leave its folder. */
export function assertSafeArchivePath(name: string): void {
  const slashed = toForwardSlashes(name);
  if (slashed.startsWith('/')) throw new Error(`Refusing unsafe absolute path: ${name}`);
  if (slashed.includes(':')) {
    throw new Error(`Refusing unsafe drive or stream separator in path: ${name}`);
  }
  const segments = slashed.split('/');
  if (segments.includes('..')) {
    throw new Error(`Refusing unsafe traversal segment in path: ${name}`);
  }
  if (segments.some(isReservedWindowsName)) {
    throw new Error(`Refusing unsafe reserved device name in path: ${name}`);
  }
}

/**
 * The one way to join a folder with path parts that come from outside. The result lies below
 * the folder, or the call fails.
 */
export function safeJoinInside(base: string, ...parts: string[]): string {
  parts.forEach(assertSafeArchivePath);
  const joined = path.resolve(base, ...parts.map(toForwardSlashes));
  const relative = path.relative(path.resolve(base), joined);
  const leaves = relative === '..' || relative.startsWith(`..${path.sep}`);
  if (relative === '' || leaves || path.isAbsolute(relative)) {
    throw new Error(`Refusing modpack path outside instance directory: ${parts.join('/')}`);
  }
  return joined;
}

/** Whether two absolute paths are equal by the letter-case rule of the system. */
export function isSamePath(a: string, b: string): boolean {
  return pathKey(a) === pathKey(b);
}

/** Whether a path is the folder or lies below it. */
export function isInsidePath(target: string, folder: string): boolean {
  const prefix = folder.endsWith(path.sep) ? folder : folder + path.sep;
  return isSamePath(target, folder) || pathKey(target).startsWith(pathKey(prefix));
}

/**
 * Returns a key to compare paths by. It ignores letter case where the system does. On macOS, it also
 * ignores whether "é" is one character or two: some drives change the one into the other.
 */
export function pathKey(target: string): string {
  if (platformInfo.isLinux) return target;
  return (platformInfo.isMacOS ? target.normalize() : target).toLowerCase();
}
