import type { ContentItem } from '../../../bridge/records/content.ts';
import { pathWhen } from '../../../bridge/switched-off.ts';

/** A file of a modpack's new version, as far as the pack tells of it. */
export interface ModpackFileRef {
  sha1?: string;
  filename?: string;
  projectId?: string;
  versionId?: string;
}

export interface ModpackFileDiff {
  added: ModpackFileRef[];
  updated: { item: ContentItem; file: ModpackFileRef }[];
  removed: ContentItem[];
}

/** Matches files with installed items by hash, else by project, else by name. */
export function diffModpackFiles(
  current: readonly ContentItem[],
  files: readonly ModpackFileRef[],
): ModpackFileDiff {
  const bySha1 = new Map(current.map((item) => [item.fileHash.sha1?.toLowerCase(), item]));
  const byProject = new Map(current.map((item) => [item.projectId, item]));
  const byName = new Map(current.map((item) => [nameOf(item), item]));
  const kept = new Set<ContentItem>();
  const diff: ModpackFileDiff = { added: [], updated: [], removed: [] };
  for (const file of files) {
    const same = file.sha1 && bySha1.get(file.sha1.toLowerCase());
    const ofProject = file.projectId && byProject.get(file.projectId);
    const item = same || ofProject || (file.filename && byName.get(file.filename.toLowerCase()));
    if (!item) {
      diff.added.push(file);
      continue;
    }
    kept.add(item);
    const isUnchanged =
      item === same || (item === ofProject && file.versionId && file.versionId === item.versionId);
    if (!isUnchanged) diff.updated.push({ item, file });
  }
  diff.removed = current.filter((item) => !kept.has(item));
  return diff;
}

/** Returns the file's name in the pack. Switching a file off adds an ending to its name. */
function nameOf({ filename }: ContentItem): string {
  return pathWhen(true, filename).toLowerCase();
}
