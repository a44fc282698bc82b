import type {
  ImportItem,
  ImportList,
  ImportSourceId,
  SharedGameDirAnalysis,
} from '../../../bridge/records/launcher-import.ts';
import { api } from '../../base/api.ts';
import { m } from '../../messages/messages.ts';

/** At least two profiles that play in the same folder, the last played first. */
export interface ImportGroup {
  key: string;
  /** Null for the other launcher's default folder. */
  dir: string | null;
  members: ImportItem[];
}

export interface ImportGrouping {
  groups: ImportGroup[];
  singles: ImportItem[];
}

/** Returns the items, with translated names for "latest-release" and "latest-snapshot". */
export async function listImportItems(source: ImportSourceId, folder: string): Promise<ImportList> {
  const list = await api.instances.launcherImport.list(source, folder);
  return { ...list, items: list.items.map((item) => ({ ...item, name: shownName(item.name) })) };
}

/** Measures how much an import would copy for each item without a game folder of its own. */
export function analyzeSharing(
  folder: string,
  items: readonly ImportItem[],
): Promise<SharedGameDirAnalysis> {
  const sharing = items.filter(({ sharesGameDir }) => sharesGameDir);
  return api.instances.launcherImport.analyzeShared(
    folder,
    sharing.map(({ id, gameType }) => ({ id, gameType })),
  );
}

export function groupImportItems(items: readonly ImportItem[]): ImportGrouping {
  const byFolder = Map.groupBy(
    items.filter(({ importable }) => importable),
    folderKeyOf,
  );
  const all = Array.from(byFolder, ([key, members]): ImportGroup => ({
    key,
    dir: members[0]!.gameDir ?? null,
    members: members.toSorted(lastUsedFirst),
  }));
  return {
    groups: all
      .filter(({ members }) => members.length > 1)
      .sort((a, b) => (a.dir ?? '').localeCompare(b.dir ?? '')),
    singles: all
      .filter(({ members }) => members.length === 1)
      .flatMap(({ members }) => members)
      .sort(lastUsedFirst),
  };
}

/** Returns the same key for items that play in the same folder. */
export function folderKeyOf({ id, gameDirKey, sharesGameDir }: ImportItem): string {
  return gameDirKey ?? (sharesGameDir ? ':root:' : `:own:${id}`);
}

/** Returns the last part of a Windows, macOS or Linux path. */
export function folderName(dir: string): string {
  return dir.split(/[/\\]/).findLast((part) => part !== '') ?? dir;
}

/** An item whose time is missing or can't be read counts as equal to every other item. */
function lastUsedFirst(a: ImportItem, b: ImportItem): number {
  return Date.parse(b.lastUsed ?? '') - Date.parse(a.lastUsed ?? '') || 0;
}

function shownName(name: string): string {
  if (name === 'latest-release') return m.import_official_latest_release();
  return name === 'latest-snapshot' ? m.import_official_latest_snapshot() : name;
}
