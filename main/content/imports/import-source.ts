import type {
  ImportItem,
  ImportPhase,
  ImportReason,
} from '../../../bridge/records/launcher-import.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Instance/Import');

/** Another launcher, or several that keep their data alike. */
export interface ImportSource {
  /** Where it normally keeps its data. The folder need not exist. */
  getDefaultPath(): string;
  /** The instances in a data folder, also those that can't be imported. */
  list(root: string): Promise<ImportItem[]>;
  /** Imports one of these instances; returns the id of the new one. */
  run(root: string, itemId: string, options: ImportOptions): Promise<string>;
}

export interface ImportOptions {
  /** The new instance's name. Empty: the name that it has in the other launcher. */
  name: string;
  /** Moves the game files instead of copying them, if the source supports that. */
  move?: boolean;
  onStep: ReportStep;
}

export type ReportStep = (step: ImportStep) => void;

export interface ImportStep {
  phase: ImportPhase;
  /** The entry at the top of the game folder that is being copied. */
  detail?: string;
}

/** An instance of a launcher that gives each instance its own folder. */
export interface ListedInstance extends Pick<
  ImportItem,
  'id' | 'name' | 'gameType' | 'minecraftVersion'
> {
  modCount: number;
  icon?: string | undefined;
  /** Why it can't be imported; absent when it can. */
  reason?: ImportReason | undefined;
}

export function listedItem({ modCount, icon, reason, ...item }: ListedInstance): ImportItem {
  return {
    ...item,
    importable: reason === undefined,
    ...(reason && { reason }),
    ...(icon && { icon }),
    badges: modCount > 0 ? [{ kind: 'mods', count: modCount }] : [],
    sharesGameDir: false,
  };
}

/** An instance whose description can't be read: only the name of its folder is known. */
export function unreadableItem(id: string): ImportItem {
  return listedItem({
    id,
    name: id,
    gameType: 'vanilla',
    minecraftVersion: '',
    modCount: 0,
    reason: 'unreadable',
  });
}

/**
 * Lists importable items first, then by name. An item whose description makes no sense is listed as
 * unreadable.
 */
export async function describeItems<T>(
  sources: Iterable<readonly [id: string, source: T]>,
  describe: (source: T, id: string) => Promise<ImportItem>,
): Promise<ImportItem[]> {
  const items = Array.from(sources, async ([id, source]) => {
    try {
      return await describe(source, id);
    } catch (error) {
      log.warn(`What describes "${id}" makes no sense:`, errorMessage(error));
      return unreadableItem(id);
    }
  });
  return (await Promise.all(items)).toSorted(
    (a, b) => Number(b.importable) - Number(a.importable) || a.name.localeCompare(b.name),
  );
}
