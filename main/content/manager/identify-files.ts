/*
 * Hashes content files and finds out from the hashes which platform version each file is.
 * `identifyFilesByHash` goes from hashes to versions and from versions to projects, with the file
 * path as the key throughout. `sha1OfItems` needs only the hashing half and asks no platform. Both
 * read files through `hashFiles` and so share `hashCache`. A platform whose lookup fails counts as
 * knowing none of the files, so the other one's answers still stand.
 */
import path from 'node:path';
import type {
  ContentItem,
  ContentPlatform,
  Project,
  ProjectVersion,
} from '../../../bridge/records/content.ts';
import type { FileIdentity } from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import {
  hashFileForIdentification,
  type IdentifyingHashes,
} from '../platforms/curseforge-fingerprint.ts';
import type { ContentPlatforms } from '../platforms/platform-client.ts';
import { lookUpProjects, type ProjectRef } from '../platforms/project-lookup.ts';
import { hashCache } from './content-caches.ts';
import { log, type ContentTools } from './content-tools.ts';
import { readUnlessKnown } from './read-unless-known.ts';

export interface HashedFile extends IdentifyingHashes {
  filePath: string;
}

export interface IdentifiedFile extends HashedFile {
  /** Absent when no platform knows the file. */
  identified?: FileIdentity | undefined;
}

/** Asks the platforms what files are. Keys are relative paths; unreadable files are left out. */
export async function identifyFilesByHash(
  instance: InstanceRecord,
  filePaths: readonly string[],
  { platforms }: ContentTools,
): Promise<Map<string, IdentifiedFile>> {
  const files = await hashFiles(instance, filePaths);
  // With nothing readable there is nothing to ask, so no request goes out.
  if (files.length === 0) return new Map();
  const matches = await matchVersions(files, platforms);
  // The projects of all matches are looked up in one call. The function that comes back then gives
  // the project for a single reference.
  const projectOf = await lookUpProjects([...matches.values()].map(refOf), platforms);
  return new Map(
    files.map((file) => {
      const match = matches.get(file.filePath);
      // A file without a match stays in the result with its hashes, and `identified` is undefined.
      // Callers can thus tell an unknown file from an unreadable one, which has no entry.
      const identified = match && identityOf(file, match, projectOf(refOf(match)));
      return [file.filePath, { ...file, identified }];
    }),
  );
}

function refOf({ source, version: { projectId } }: Match): ProjectRef {
  return { source, projectId };
}

/** Leaves out what can't be read. */
export async function hashFiles(
  instance: InstanceRecord,
  filePaths: readonly string[],
): Promise<HashedFile[]> {
  const read = hashFileForIdentification;
  const hashes = await readUnlessKnown(instance, filePaths, { cache: hashCache, read });
  return Array.from(hashes, ([filePath, { sha1, sha512, fingerprint }]) => ({
    filePath,
    sha1,
    sha512,
    fingerprint,
  }));
}

/**
 * Returns the SHA-1 of items by their path. If the manifest lacks it, as for some items that were
 * imported from other launchers, the file is read.
 */
export async function sha1OfItems(
  instance: InstanceRecord,
  items: readonly ContentItem[],
): Promise<Map<string, string>> {
  const unread = items.filter(({ fileHash }) => !fileHash.sha1).map(({ filePath }) => filePath);
  const read = unread.length > 0 ? await hashFiles(instance, unread) : [];
  const noted = items.flatMap(({ filePath, fileHash: { sha1 } }) =>
    sha1 ? { filePath, sha1 } : [],
  );
  // Both sources are lowered to one letter case, so callers can compare the values directly with a
  // lower-case hash. An item that lacks a hash and can't be read has no entry.
  return new Map([...noted, ...read].map(({ filePath, sha1 }) => [filePath, sha1.toLowerCase()]));
}

interface Match {
  source: ContentPlatform;
  version: ProjectVersion;
}

/** Returns the matches by path. If both platforms know a file, the match on Modrinth is used. */
async function matchVersions(
  files: readonly HashedFile[],
  { modrinth, curseforge }: ContentPlatforms,
): Promise<Map<string, Match>> {
  // Each request catches its own error. Otherwise `Promise.all` would reject on the first failure
  // and discard the other platform's matches.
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
  { filePath }: HashedFile,
  { source, version }: Match,
  project: Project | undefined,
): FileIdentity {
  // An empty name counts as missing here. Without a project or version name, 'mods/example.jar' is
  // called 'example.jar'.
  return {
    projectId: version.projectId,
    versionId: version.id,
    name: project?.name || version.name || path.posix.basename(filePath),
    author: project?.author,
    iconUrl: project?.iconUrl,
    description: project?.summary || undefined,
    source,
    versionNumber: version.versionNumber,
    loaders: version.loaders,
  };
}

/**
 * The handler returns nothing, so a failed lookup resolves to undefined, which `matchVersions`
 * allows for with `?.`.
 */
function logged(message: string): (error: unknown) => undefined {
  return (error) => {
    log.warn(message, error);
  };
}
