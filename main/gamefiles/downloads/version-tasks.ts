/*
 * Turns a resolved version into download tasks, one builder for each kind of file. Builders only
 * describe the downloads; `buildAssetTasks` alone has to wait, because its list comes from the
 * asset index. Paths made from names in the version go through `safeJoinInside`, which throws on a
 * name that climbs out. Where several entries can lead to the same file, `onePerDestination` drops
 * the repeats.
 */
import path from 'node:path';
import type { ResolvedVersion } from '../../../bridge/records/version-json.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { ASSETS_DIR, LIBRARIES_DIR, VERSIONS_DIR } from '../../core/paths.ts';
import { platformForArch } from '../libraries/platform.ts';
import { resolveLibraries, resolveNatives } from '../libraries/resolve-libraries.ts';
import { loadOrFetchAssetIndex, type AssetIndex } from './asset-index.ts';
import { assetObjectTask, contentTask, UncheckedLibraryTask } from './task-kinds.ts';
import { DownloadTask } from './task.ts';

export function buildClientJarTask({ id, jar, clientDownload }: ResolvedVersion): DownloadTask {
  if (!clientDownload) throw new Error(`Version ${id} has no client download`);
  const { url, size, sha1 } = clientDownload;
  // The folder is named after `jar`, not `id`: versions with the same `jar` share one file.
  return new DownloadTask(url, versionFile(jar, `${jar}.jar`), size, 'client', sha1);
}

export function buildClientMappingsTask({
  jar,
  clientMappingsDownload,
}: ResolvedVersion): DownloadTask | undefined {
  if (!clientMappingsDownload) return undefined;
  const { url, size, sha1 } = clientMappingsDownload;
  return new DownloadTask(url, versionFile(jar, 'client.txt'), size, 'client', sha1);
}

/** The game's unchanged jar, and the jar mods to merge into it. */
export function buildJarModTasks({ jar, jarMods }: ResolvedVersion): DownloadTask[] {
  // Without jar mods there is no need for the unchanged jar under a name of its own.
  if (!jarMods) return [];
  const { base, files } = jarMods;
  // The size 0 stands for unknown, so only the hash can tell whether an existing file is right.
  const tasks = [
    contentTask(base.url, versionFile(jar, `${jar}.base.jar`), 0, { sha1: base.sha1 }),
  ];
  for (const entry of files) {
    // Entries that are plain strings or have no URL offer nothing to download.
    if (typeof entry === 'string' || !entry.url) continue;
    const { file, url, sha1, size = 0 } = entry;
    const target = versionFile(jar, 'jarmods', file);
    tasks.push(contentTask(url, target, size, sha1 ? { sha1 } : {}));
  }
  return tasks;
}

export function buildLibraryTasks({ libraries, gameArch }: ResolvedVersion): DownloadTask[] {
  const resolved = resolveLibraries(libraries, platformForArch(gameArch), {
    forClasspath: false,
    skipNonDownloadable: true,
  });
  // Without an artifact there is neither hash nor size, so the task looks for a checksum beside
  // the URL when it downloads.
  return onePerDestination(
    resolved.map(({ url, path, artifact, isBrought = false }) =>
      artifact
        ? new DownloadTask(url, libraryFile(path), artifact.size, 'library', artifact.sha1)
        : new UncheckedLibraryTask(url, libraryFile(path), { isBrought }),
    ),
  );
}

export function buildNativeTasks({ libraries, gameArch }: ResolvedVersion): DownloadTask[] {
  const resolved = resolveNatives(libraries, platformForArch(gameArch));
  // Here the artifact is always there, so its hash decides. Without one, the size is dropped too,
  // as the unchecked task takes none.
  return onePerDestination(
    resolved.map(({ path, artifact: { url, size, sha1 }, isBrought = false }) =>
      sha1
        ? new DownloadTask(url, libraryFile(path), size, 'native', sha1)
        : new UncheckedLibraryTask(url, libraryFile(path), { type: 'native', isBrought }),
    ),
  );
}

export function buildAssetIndexTask({ assetIndex }: ResolvedVersion): DownloadTask {
  const { id, url, size, sha1 } = assetIndex;
  return new DownloadTask(url, assetIndexFile(id), size, 'asset_index', sha1);
}

/** Fails when the asset index can neither be read nor fetched. */
export async function buildAssetTasks(
  { assetIndex: reference }: ResolvedVersion,
  signal?: AbortSignal,
): Promise<{ assetIndex: AssetIndex; downloads: DownloadTask[] }> {
  // The index has to be there first: it names the objects that the tasks are for.
  const assetIndex = await loadOrFetchAssetIndex(assetIndexFile(reference.id), reference, signal);
  const downloads = Object.entries(assetIndex.objects).map(([name, { hash, size }]) =>
    assetObjectTask(hash, size, ASSETS_DIR, name),
  );
  // Two names with the same hash lead to the same path under `objects`. The task that stays shows
  // the first name.
  return { assetIndex, downloads: onePerDestination(downloads) };
}

export function buildLoggingConfigTask({
  logging,
}: Pick<ResolvedVersion, 'logging'>): DownloadTask | undefined {
  // A version need not bring a logging configuration; callers have to expect undefined.
  if (!logging?.client) return undefined;
  const { id, url, size, sha1 } = logging.client.file;
  const target = safeJoinInside(ASSETS_DIR, 'log_configs', id);
  return new DownloadTask(url, target, size, 'logging_config', sha1);
}

/** Keeps one task for each path: assets with the same content share a file. */
function onePerDestination<T extends DownloadTask>(tasks: T[]): T[] {
  const taken = new Set<string>();
  // The first task for a path wins: of the paths a, b, a, the first two stay. `add` returns the
  // set, which counts as true, so a new path is noted and kept in one step.
  return tasks.filter(({ path }) => !taken.has(path) && taken.add(path));
}

/** A version's JSON may come from a stranger's modpack: names in it could contain "../". */
function versionFile(...parts: string[]): string {
  return safeJoinInside(VERSIONS_DIR, ...parts);
}

/**
 * `neededFiles` uses this as well, so that it looks for libraries exactly where the tasks put
 * them.
 */
export function libraryFile(relative: string): string {
  return safeJoinInside(LIBRARIES_DIR, relative);
}

function assetIndexFile(id: string): string {
  // The boundary is the `indexes` folder itself, so an id can't reach other assets either. The id
  // `17` gives `indexes/17.json`.
  return safeJoinInside(path.join(ASSETS_DIR, 'indexes'), `${id}.json`);
}
