import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import type { VersionEntry } from '../../../bridge/records/versions.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeTextAtomic } from '../../base/files/atomic.ts';
import { removeFileSync } from '../../base/files/held-files.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { isVersionName } from '../../base/files/names.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { VERSIONS_DIR } from '../../core/paths.ts';

const log = createLogger('Version/Local');

/**
 * A file in the folders of versions that the launcher itself wrote. Other versions were put there by
 * the player or by another launcher, and can be picked as custom clients.
 */
const MANAGED_VERSION_MARKER = '.tarnwick';

/**
 * What the mark says of a description from a list of versions. Earlier launchers wrote empty marks:
 * what lies beside them counts as unchanged.
 */
export interface DescriptionDigests {
  /** The SHA-1 digest under which the description was published. */
  published: string;
  /** That of the file as the launcher wrote it. Another one means that somebody has changed it. */
  written: string;
}

/** Begins the address of a version that lies on this machine. */
export const LOCAL_VERSION_SCHEME = 'local:';

/** Leaves an existing mark as it is. */
export function markVersionManaged(id: string, versionsDir = VERSIONS_DIR): void {
  if (!isVersionName(id)) return;
  try {
    const folder = path.join(versionsDir, id);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, MANAGED_VERSION_MARKER), '', { flag: 'a' });
  } catch (error) {
    log.warn(`Failed to mark version ${id} as managed:`, errorMessage(error));
  }
}

export function unmarkVersionManaged(id: string, versionsDir = VERSIONS_DIR): void {
  if (!isVersionName(id)) return;
  try {
    removeFileSync(path.join(versionsDir, id, MANAGED_VERSION_MARKER));
  } catch (error) {
    log.warn(`Failed to unmark version ${id} as managed:`, errorMessage(error));
  }
}

export function isVersionManaged(id: string, versionsDir = VERSIONS_DIR): boolean {
  return isVersionName(id) && existsSync(path.join(versionsDir, id, MANAGED_VERSION_MARKER));
}

/** Replaces what a version's mark says; without digests, the mark gets empty. */
export function noteDescription(
  id: string,
  digests: DescriptionDigests | undefined,
  versionsDir = VERSIONS_DIR,
): void {
  try {
    const text = digests ? JSON.stringify(digests) : '';
    writeTextAtomic(path.join(versionsDir, id, MANAGED_VERSION_MARKER), text);
  } catch (error) {
    log.warn(`Failed to mark version ${id} as managed:`, errorMessage(error));
  }
}

/** Returns undefined if the mark is empty. */
export function readDigests(
  id: string,
  versionsDir = VERSIONS_DIR,
): DescriptionDigests | undefined {
  try {
    const file = path.join(versionsDir, id, MANAGED_VERSION_MARKER);
    return JSON.parse(readFileSync(file, 'utf8')) as DescriptionDigests;
  } catch {
    return undefined;
  }
}

/** Marks a version and those that it extends, but only the ones for which `isOurs` is true. */
export async function markVersionChainManaged(
  id: string,
  isOurs: (id: string) => boolean,
  versionsDir = VERSIONS_DIR,
): Promise<void> {
  const chain = followVersionChain(id, (next) => readVersionJson(next, versionsDir));
  for await (const { id: next } of chain) if (isOurs(next)) markVersionManaged(next, versionsDir);
}

export function hasLocalVersion(id: string, versionsDir = VERSIONS_DIR): boolean {
  return isVersionName(id) && existsSync(versionJsonPath(id, versionsDir));
}

/** Where the description of a version lies. The id must be safe as a folder's name. */
export function versionJsonPath(id: string, versionsDir = VERSIONS_DIR): string {
  return path.join(versionsDir, id, `${id}.json`);
}

/** The path of the game's jar. `jar` is the name of its folder, and may come from a pack. */
export function clientJarPath(jar: string, versionsDir = VERSIONS_DIR): string {
  return safeJoinInside(versionsDir, jar, `${jar}.jar`);
}

/** The stored description of a version; none when it is missing or can't be read. */
export async function readVersionJson(
  id: string,
  versionsDir = VERSIONS_DIR,
): Promise<VersionJson | undefined> {
  return isVersionName(id) ? readVersionFile(versionJsonPath(id, versionsDir)) : undefined;
}

/** Reads a version's description from any file; undefined if it is missing or can't be read. */
export async function readVersionFile(file: string): Promise<VersionJson | undefined> {
  try {
    const version: unknown = JSON.parse(await readFile(file, 'utf8'));
    return isVersionJson(version) ? version : undefined;
  } catch {
    return undefined;
  }
}

export function isVersionJson(value: unknown): value is VersionJson {
  return isJsonObject(value) && typeof value.id === 'string';
}

/** The versions that the launcher didn't write itself. */
export async function listLocalVersions(versionsDir = VERSIONS_DIR): Promise<VersionEntry[]> {
  // A folder that can't be read, or isn't there yet, holds none.
  const names = await readdir(versionsDir).catch(() => []);
  const versions = await Promise.all(
    names
      .filter((name) => !isVersionManaged(name, versionsDir))
      .map(async (name): Promise<VersionEntry[]> => {
        const version = await readVersionJson(name, versionsDir);
        if (!version) return [];
        return [
          {
            id: name,
            type: textOr(version.type, 'custom'),
            url: LOCAL_VERSION_SCHEME + name,
            time: textOr(version.time, ''),
            releaseTime: textOr(version.releaseTime, ''),
          },
        ];
      }),
  );
  return versions.flat();
}

/** Pages expect a text, but a version file from elsewhere may hold a number or a list. */
function textOr<T extends string>(value: T | undefined, substitute: T): T {
  return typeof value === 'string' ? value : substitute;
}

/** Follows `inheritsFrom` and returns the last id, even if its version has no description here. */
export async function rootOfVersionChain(
  start: string,
  read: (id: string) => Promise<VersionJson | undefined>,
): Promise<string> {
  let root = start;
  for await (const { version } of followVersionChain(start, read)) {
    root = version.inheritsFrom ?? root;
  }
  return root;
}

/**
 * A version and those that it extends, one after the other, for as long as their descriptions can
 * be read. Ids that could leave the folder, and circles, end the walk.
 */
export async function* followVersionChain(
  start: string,
  read: (id: string) => Promise<VersionJson | undefined>,
): AsyncGenerator<{ id: string; version: VersionJson }> {
  const seen = new Set<string>();
  for (let id: string | undefined = start; id !== undefined;) {
    if (seen.has(id) || !isVersionName(id)) return;
    seen.add(id);
    const version = await read(id);
    if (!version) return;
    yield { id, version };
    id = version.inheritsFrom;
  }
}
