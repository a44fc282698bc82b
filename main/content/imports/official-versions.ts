import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { VersionJson } from '../../../bridge/records/version-json.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { createFolderOnce } from '../../base/files/create-folder.ts';
import { sha1File } from '../../base/files/hash.ts';
import { isSafeName, isVersionName } from '../../base/files/names.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { createLimiter } from '../../base/limiter.ts';
import { createLogger } from '../../base/log.ts';
import { ASSETS_DIR } from '../../core/paths.ts';
import { buildLoggingConfigTask, libraryFile } from '../../gamefiles/downloads/version-tasks.ts';
import { mavenPath } from '../../gamefiles/libraries/maven.ts';
import { placeOf } from '../../gamefiles/libraries/resolve-libraries.ts';
import { withOwnPlaces } from '../../gamefiles/versions/brought-versions.ts';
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

const log = createLogger('Instance/Import');

const COPIES_AT_ONCE = 8;

interface FileCopy {
  source: string;
  target: string;
  /** What the file must have to be copied. */
  sha1?: string | undefined;
  /** For the log. */
  name: string;
}

/**
 * Takes a version over from the official launcher, with those that it extends and what they need.
 * A custom client stays the player's own version, as it was there. Of what the game or a loader
 * publishes, only files that are what they should be are taken.
 */
export async function copyProfileVersionChain(
  root: string,
  versionId: string,
  { isCustom }: { isCustom: boolean },
): Promise<void> {
  const chain = followVersionChain(versionId, async (id) => {
    const file = await findVersionJsonPath(root, id);
    const theirs = file && (await readOtherVersionFile(file));
    if (!theirs) return undefined;
    const published = await findPublished(id);
    const version = published ?? ({ ...theirs, id, broughtBy: 'launcher' } as const);
    if (!published) {
      await getVersionCache().save(version);
      if (isCustom && id === versionId) unmarkVersionManaged(id);
    }
    const { jar = id } = theirs;
    const isBeside = jar === id;
    await copyClientJar(
      isBeside ? file.replace(/\.json$/, '.jar') : clientJarPath(jar, path.join(root, 'versions')),
      version,
    );
    return version;
  });
  const files: FileCopy[] = [];
  for await (const { version } of chain) {
    files.push(...librariesOf(version, root), ...loggingConfigOf(version, root));
  }
  await addMissingFiles(files, 'local library');
}

/** Sounds, texts and pictures that the other launcher has downloaded already. */
export async function copyProfileAssets(root: string, versionId: string): Promise<void> {
  const { id, sha1 } = (await findAssetIndexInChain(root, versionId)) ?? {};
  if (!id || !isSafeName(id)) return;
  const assets = path.join(root, 'assets');
  const copyOf = (name: string, file: Pick<FileCopy, 'sha1'>): FileCopy => {
    return { source: path.join(assets, name), target: path.join(ASSETS_DIR, name), name, ...file };
  };
  const index = copyOf(path.join('indexes', `${id}.json`), { sha1 });
  // A launcher that never played the version has none.
  const text = await readFile(index.source, 'utf8').catch(() => undefined);
  if (text === undefined) return;
  const objects = hashesIn(text).map((hash) =>
    copyOf(path.join('objects', hash.slice(0, 2), hash), { sha1: hash.toLowerCase() }),
  );
  // An index that is here already serves other instances.
  await addMissingFiles([index, ...objects], 'asset');
}

/** Takes over the modded and custom versions that aren't here yet. */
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

/** The game's own description of a version, or a loader's that was fetched before. */
async function findPublished(id: string): Promise<VersionJson | undefined> {
  const vanilla = await readVanillaVersion(id);
  if (vanilla || !isVersionManaged(id)) return vanilla;
  const stored = await getVersionCache().readStoredVersion(id);
  return stored?.broughtBy ? undefined : stored;
}

/** One that is the same stays: a game may have it open. */
async function copyClientJar(source: string, version: VersionJson): Promise<void> {
  const { id, broughtBy, downloads } = version;
  const jar = broughtBy ? withOwnPlaces(version).jar : id;
  // It runs that of the version that it extends.
  if (!jar) return;
  const target = clientJarPath(jar);
  const [theirs, ours] = await Promise.all(
    [source, target].map((file) => sha1File(file).catch(() => undefined)),
  );
  if (!theirs || theirs === ours) return;
  if (!broughtBy && theirs !== downloads?.client?.sha1) return;
  await mkdir(path.dirname(target), { recursive: true });
  await replaceFile(target, (temporary) => copyFile(source, temporary));
}

/** Their paths come from the description. */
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

/** What can't be copied, or isn't there, is downloaded with the game. */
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
