import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { ContentPlatform, Project, ProjectVersion } from '../../../bridge/records/content.ts';
import type { FileIdentity } from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { sameSizeAndMtime } from '../../base/files/versioned-cache.ts';
import { createLimiter } from '../../base/limiter.ts';
import {
  hashFileForIdentification,
  type IdentifyingHashes,
} from '../platforms/curseforge-fingerprint.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';
import { lookUpProjects, type ProjectRef } from '../platforms/project-lookup.ts';
import { loadContentHashCache, saveContentHashCache } from './content-caches.ts';
import { itemPath } from './content-folders.ts';
import { log, type ContentTools } from './content-tools.ts';

export const FILES_AT_ONCE = 8;

export interface IdentifiedFile extends IdentifyingHashes {
  filePath: string;
  /** Absent when no platform knows the file. */
  identified?: FileIdentity | undefined;
}

/** Asks the platforms what files are, by their relative path; unreadable ones are left out. */
export async function identifyFilesByHash(
  instance: InstanceRecord,
  filePaths: readonly string[],
  { platforms }: ContentTools,
): Promise<Map<string, IdentifiedFile>> {
  const files = await hashFiles(instance, filePaths);
  if (files.length === 0) return new Map();
  const matches = await matchVersions(files, platforms);
  const projectOf = await lookUpProjects([...matches.values()].map(refOf), platforms);
  return new Map(
    files.map((file) => {
      const match = matches.get(file.filePath);
      const identified = match && identityOf(file, match, projectOf(refOf(match)));
      return [file.filePath, { ...file, identified }];
    }),
  );
}

function refOf({ source, version: { projectId } }: Match): ProjectRef {
  return { source, projectId };
}

/** Hashes are kept until a file changes. */
async function hashFiles(
  instance: InstanceRecord,
  filePaths: readonly string[],
): Promise<IdentifiedFile[]> {
  const cache = loadContentHashCache(instance.id);
  const limit = createLimiter(FILES_AT_ONCE);
  let isChanged = false;
  const hashed = await Promise.all(
    filePaths.map((filePath) =>
      limit(async () => {
        try {
          const file = itemPath(instance, { filePath });
          const { size, mtimeMs } = await stat(file);
          let entry = cache[filePath];
          if (!entry || !sameSizeAndMtime(entry, { size, mtimeMs })) {
            entry = { size, mtimeMs, ...(await hashFileForIdentification(file)) };
            cache[filePath] = entry;
            isChanged = true;
          }
          const { sha1, sha512, fingerprint } = entry;
          return [{ filePath, sha1, sha512, fingerprint }];
        } catch (error) {
          log.debug(`Can't read ${filePath}:`, error);
          return [];
        }
      }),
    ),
  );
  const files = hashed.flat();
  const readable = new Set(files.map(({ filePath }) => filePath));
  for (const filePath of Object.keys(cache)) {
    if (readable.has(filePath) || existsSync(path.join(instance.directory, filePath))) continue;
    delete cache[filePath];
    isChanged = true;
  }
  if (isChanged) saveContentHashCache(instance.id, cache);
  return files;
}

interface Match {
  source: ContentPlatform;
  version: ProjectVersion;
}

/** By path. What Modrinth says counts more. */
async function matchVersions(
  files: readonly IdentifiedFile[],
  { modrinth, curseforge }: ContentPlatforms,
): Promise<Map<string, Match>> {
  const [byHash, byFingerprint] = await Promise.all([
    modrinth
      .batchGetVersionsFromHashes(
        files.map(({ sha512 }) => sha512),
        'sha512',
      )
      .catch(logged('Modrinth batch hash lookup failed:')),
    curseforge
      .matchFingerprints(files.map(({ fingerprint }) => fingerprint))
      .catch(logged('CurseForge fingerprint lookup failed:')),
  ]);
  const matches = new Map<string, Match>();
  for (const { filePath, sha512, fingerprint } of files) {
    const fromModrinth = byHash?.get(sha512);
    const fromCurseforge = byFingerprint?.get(fingerprint);
    if (fromModrinth) matches.set(filePath, { source: 'modrinth', version: fromModrinth });
    else if (fromCurseforge) {
      matches.set(filePath, { source: 'curseforge', version: fromCurseforge });
    }
  }
  return matches;
}

function identityOf(
  { filePath }: IdentifiedFile,
  { source, version }: Match,
  project: Project | undefined,
): FileIdentity {
  return {
    projectId: version.projectId,
    versionId: version.id,
    name: project?.name || version.name || path.posix.basename(filePath),
    author: project?.author,
    iconUrl: project?.iconUrl,
    description: project?.summary || undefined,
    source,
    versionNumber: version.versionNumber,
  };
}

function logged(message: string): (error: unknown) => undefined {
  return (error) => {
    log.warn(message, error);
  };
}
