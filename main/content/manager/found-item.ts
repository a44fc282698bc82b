import type { ContentItem } from '../../../bridge/records/content.ts';
import type { FileIdentity, UnmanagedFile } from '../../../bridge/records/content-changes.ts';
import { isSwitchedOff } from '../../../bridge/switched-off.ts';
import type { IdentifyingHashes } from '../platforms/curseforge-fingerprint.ts';
import { nameFromFilename } from './content-folders.ts';

/** The entry of a file that the player or another program put into a content folder. */
export function newFoundItem(
  { filePath, filename, size, contentType }: Omit<UnmanagedFile, 'identified'>,
  {
    hashes,
    identity,
    now,
  }: {
    /** Absent for a file that can't be read. */
    hashes: Partial<IdentifyingHashes> | undefined;
    /** Absent for a file that no platform knows. */
    identity: FileIdentity | undefined;
    now: Date;
  },
): ContentItem {
  const time = now.toISOString();
  return {
    // `identity` may come from a page and hold wrong fields: the fields below overwrite them.
    ...(identity ?? localIdentity(filePath, filename)),
    filePath,
    filename,
    contentType,
    ...hashFields(hashes),
    size,
    enabled: !isSwitchedOff(filename),
    origin: 'user',
    installedAt: time,
    updatedAt: time,
    gameVersions: [],
    loaders: identity?.loaders ?? [],
    releaseType: 'release',
    dependencies: [],
  };
}

/** Whether an item was only found on disk: then it lists no versions of the game. */
export function isFoundItem({ gameVersions }: ContentItem): boolean {
  return gameVersions.length === 0;
}

export function hashFields(
  hashes: Partial<IdentifyingHashes> = {},
): Pick<ContentItem, 'fileHash' | 'fingerprint'> {
  const { sha1, sha512, fingerprint } = hashes;
  return {
    fileHash: sha1 && sha512 ? { sha1, sha512 } : {},
    ...(fingerprint !== undefined && { fingerprint }),
  };
}

function localIdentity(filePath: string, filename: string) {
  return {
    projectId: `local:${filePath}`,
    versionId: '',
    name: nameFromFilename(filename),
    source: 'local' as const,
  };
}
