import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createFolderOnce } from '../../base/files/create-folder.ts';
import { sha1File } from '../../base/files/hash.ts';
import { removeAll } from '../../base/files/held-files.ts';
import { isSafeName, isVersionName } from '../../base/files/names.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { ASSETS_DIR } from '../../core/paths.ts';
import { buildLoggingConfigTask, libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { placeOf } from '../../gamefiles/libraries/resolve-libraries.ts';
import { ownPlaces, withOwnPlaces } from '../../gamefiles/versions/brought-versions.ts';
import {
  findAssetIndexInChain,
  findVersionJsonPath,
  readOtherVersionFile,
} from '../../gamefiles/versions/other-game-folder.ts';
import { getVersionCache } from '../../gamefiles/versions/version-cache.ts';
import {
  clientJarPath,
  followVersionChain,
  hasLocalVersion,
  isVersionManaged,
  unmarkVersionManaged,
  versionJsonPath,
} from '../../gamefiles/versions/version-folders.ts';
import { readVanillaVersion } from './mmc-patches.ts';
import { localVersionGameType } from './official-profiles.ts';
import { isPlayed, isSameVersion } from './present-versions.ts';

const log = createLogger('Instance/Import');

const COPIES_AT_ONCE = 8;

interface FileCopy {
  source: string;
  target: string;
  /** Only a file with this hash is copied. */
  sha1?: string | undefined;
  /** For the log. */
  name: string;
}

/**
 * Copies a version, the versions that it extends and their files from the official launcher.
 * Returns the copy's id. A custom client is listed as the player's own version, not as one that
 * this launcher installed. Files that the game or a loader publishes must have the right hashes.
 */
export async function copyProfileVersionChain(
  root: string,
  versionId: string,
  { isCustom }: { isCustom: boolean },
): Promise<string> {
  const chain = await findVersions(root, versionId);
  const isDownloaded = chain.some(({ version }) => version.downloads?.client);
  const files: FileCopy[] = [];
  let extended: VersionJson | undefined;
  // A version is copied before those that extend it: its new id goes into their `inheritsFrom`.
  for (const { version: theirs, jar } of chain.toReversed()) {
    let version = theirs;
    if (theirs.broughtBy) {
      if (extended) version = { ...version, inheritsFrom: extended.id };
      if (isOwnClient(version)) {
        version = await nameOwnClient(version, { root, jar: isDownloaded ? undefined : jar });
      }
      await getVersionCache().save(version);
      if (isCustom && theirs.id === versionId) unmarkVersionManaged(version.id);
    }
    await copyClientJar(jar, version);
    files.push(...librariesOf(version, root), ...loggingConfigOf(version, root));
    extended = version;
  }
  await addMissingFiles(files, 'local library');
  return extended?.id ?? versionId;
}

/** Copies the sounds, texts and pictures that the other launcher has downloaded already. */
export async function copyProfileAssets(root: string, versionId: string): Promise<void> {
  const { id, sha1 } = (await findAssetIndexInChain(root, versionId)) ?? {};
  if (!id || !isSafeName(id)) return;
  const assets = path.join(root, 'assets');
  const copyOf = (name: string, file: Pick<FileCopy, 'sha1'>): FileCopy => {
    return { source: path.join(assets, name), target: path.join(ASSETS_DIR, name), name, ...file };
  };
  const index = copyOf(path.join('indexes', `${id}.json`), { sha1 });
  // A launcher that never played the version has no index.
  const text = await readFile(index.source, 'utf8').catch(() => undefined);
  if (text === undefined) return;
  const objects = hashesIn(text).map((hash) =>
    copyOf(path.join('objects', hash.slice(0, 2), hash), { sha1: hash.toLowerCase() }),
  );
  // An existing index isn't replaced: other instances use it.
  await addMissingFiles([index, ...objects], 'asset');
}

/** Copies modded and custom versions from the official launcher, unless they are here already. */
export async function importLocalCustomVersions(
  root: string,
  onVersion: (id: string) => void,
): Promise<void> {
  const versionsDir = path.join(root, 'versions');
  // A launcher without versions has nothing to offer.
  for (const name of await readdir(versionsDir).catch(() => [])) {
    const version = await readOtherVersionFile(versionJsonPath(name, versionsDir));
    if (!version || !isVersionName(version.id) || hasLocalVersion(version.id)) continue;
    const gameType = localVersionGameType(version);
    if (gameType === 'vanilla' && !version.inheritsFrom) continue;
    onVersion(version.id);
    try {
      await copyProfileVersionChain(root, version.id, { isCustom: gameType === 'custom' });
    } catch (error) {
      log.warn(`Failed to import local version ${version.id}:`, errorMessage(error));
    }
  }
}

/** Looks in the other launcher's folder for a game version and those that it extends. */
async function findVersions(
  root: string,
  versionId: string,
): Promise<{ version: VersionJson; jar: string }[]> {
  const jars: string[] = [];
  const chain = followVersionChain(versionId, async (id) => {
    const file = await findVersionJsonPath(root, id);
    const theirs = file && (await readOtherVersionFile(file));
    if (!theirs) return undefined;
    const { jar = id } = theirs;
    const isBeside = jar === id;
    jars.push(
      isBeside ? file.replace(/\.json$/, '.jar') : clientJarPath(jar, path.join(root, 'versions')),
    );
    // Leaves out the programs that an installation would run (`processors`) and their `data`.
    const { processors: _, data: __, ...brought } = theirs;
    return (await findPublished(id)) ?? { ...brought, id, broughtBy: 'launcher' };
  });
  const found = [];
  for await (const { version } of chain) found.push({ version, jar: jars.at(-1)! });
  return found;
}

/**
 * Returns Mojang's description of a version, or a loader's if this launcher has installed it. A
 * copy from another launcher or a pack doesn't count: somebody may have changed it.
 */
async function findPublished(id: string): Promise<VersionJson | undefined> {
  const vanilla = await readVanillaVersion(id);
  if (vanilla || !isVersionManaged(id)) return vanilla;
  const stored = await getVersionCache().readStoredVersion(id);
  return stored?.broughtBy ? undefined : stored;
}

/** Tells whether a version that isn't Mojang's is a custom client: one without a known loader. */
function isOwnClient(version: VersionJson): boolean {
  return ['custom', 'vanilla'].includes(localVersionGameType(version));
}

/**
 * Keeps a client's id, or adds a number to it if an instance plays another client with the same id.
 * `jar` is the path of the client's jar, or undefined if the jar will be downloaded.
 */
async function nameOwnClient(
  version: VersionJson,
  { root, jar }: { root: string; jar: string | undefined },
): Promise<VersionJson> {
  for (let number = 1; ; number++) {
    const id = number === 1 ? version.id : `${version.id}-${number}`;
    const candidate = { ...version, id, ...(version.jar === version.id && { jar: id }) };
    const present = await getVersionCache().readStoredVersion(id);
    if (!present) return candidate;
    if (isSameVersion(present, candidate) && (await hasSameFiles(candidate, root, jar))) {
      return candidate;
    }
    if (!(await isPlayed(id))) {
      // Deletes the replaced client's libraries: the new ones may have the same names.
      await removeAll(libraryFile(ownPlaces(id, 'launcher').libraries));
      return candidate;
    }
  }
}

/** A file that is missing on one side counts as the same. */
async function hasSameFiles(
  version: VersionJson,
  root: string,
  jar: string | undefined,
): Promise<boolean> {
  const own = withOwnPlaces(version).jar;
  const files: Pick<FileCopy, 'source' | 'target'>[] = [
    ...librariesOf(version, root).filter(({ sha1 }) => !sha1),
    ...(jar && own ? [{ source: jar, target: clientJarPath(own) }] : []),
  ];
  for (const { source, target } of files) {
    const [theirs, ours] = await hashesOf(source, target);
    if (theirs && ours && theirs !== ours) return false;
  }
  return true;
}

function hashesOf(...files: string[]): Promise<(string | undefined)[]> {
  return Promise.all(files.map((file) => sha1File(file).catch(() => undefined)));
}

/** If the same jar is there already, it isn't replaced: a game may have it open. */
async function copyClientJar(source: string, version: VersionJson): Promise<void> {
  const { id, broughtBy, downloads } = version;
  const jar = broughtBy ? withOwnPlaces(version).jar : id;
  // A version without its own jar runs the jar of the version that it extends.
  if (!jar) return;
  const target = clientJarPath(jar);
  const [theirs, ours] = await hashesOf(source, target);
  if (!theirs || theirs === ours) return;
  if (!broughtBy && theirs !== downloads?.client?.sha1) return;
  await mkdir(path.dirname(target), { recursive: true });
  await replaceFile(target, (temporary) => copyFile(source, temporary));
}

/** Paths come from the other launcher's description: none may lead out of the folders. */
function librariesOf(version: VersionJson, root: string): FileCopy[] {
  const { broughtBy, libraries = [] } = withOwnPlaces(version);
  const copies = libraries.map((library) => {
    const { artifact } = library.downloads ?? {};
    const relative = artifact?.path ?? mavenPath(library.name);
    const source = safeJoinInside(path.join(root, 'libraries'), relative);
    const target = libraryFile(placeOf(library, relative));
    return { source, target, name: relative, sha1: artifact?.sha1 };
  });
  return broughtBy ? copies : copies.filter(({ sha1 }) => sha1);
}

function loggingConfigOf(version: VersionJson, root: string): FileCopy[] {
  const { id: name } = version.logging?.client?.file ?? {};
  const task = buildLoggingConfigTask(withOwnPlaces(version));
  if (!name || !task?.sha1) return [];
  const source = safeJoinInside(path.join(root, 'assets', 'log_configs'), name);
  return [{ source, target: task.path, name, sha1: task.sha1 }];
}

function hashesIn(index: string): string[] {
  try {
    const { objects } = JSON.parse(index) as { objects?: Record<string, { hash?: unknown }> };
    const hashes = Object.values(objects ?? {}).map((object) => String(object?.hash));
    return hashes.filter((hash) => /^[0-9a-f]{40}$/i.test(hash));
  } catch (error) {
    log.warn('The asset index of the other launcher can not be read:', errorMessage(error));
    return [];
  }
}

/** Files that can't be copied are downloaded later, with the game. */
async function addMissingFiles(files: readonly FileCopy[], kind: string): Promise<void> {
  const limit = createLimiter(COPIES_AT_ONCE);
  const createFolder = createFolderOnce();
  const add = async ({ source, target, name, sha1 }: FileCopy): Promise<void> => {
    try {
      if (existsSync(target) || (sha1 && (await sha1File(source)) !== sha1)) return;
      await createFolder(path.dirname(target));
      await copyFile(source, target, constants.COPYFILE_EXCL);
    } catch (error) {
      if (['EEXIST', 'ENOENT'].includes(errorCode(error) ?? '')) return;
      log.warn(`Failed to copy ${kind} ${name}:`, errorMessage(error));
    }
  };
  await Promise.all(files.map((file) => limit(() => add(file))));
}
