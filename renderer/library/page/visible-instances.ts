/*
 * Turns the full list of instances into the one to show, by filtering and then sorting it. The
 * caller's array keeps its order, because the filters make a new one before anything is sorted in
 * place.
 */
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { compareNames, searchable } from '../../base/formats/texts.ts';
import type { LibrarySort } from '../../base/preferences/storage-keys.ts';
import { comparePinned, getDisplayVersionId } from '../instances/instances-store.svelte.ts';

interface LibraryView {
  query: string;
  sort: LibrarySort;
  hideDefaultInstances: boolean;
}

type Order = (a: InstanceRecord, b: InstanceRecord) => number;

const ORDERS: Readonly<Record<LibrarySort, Order>> = {
  lastPlayed: (a, b) => timeOf(b) - timeOf(a),
  name: (a, b) => compareNames(a.name, b.name),
  playtime: (a, b) => b.playTime - a.playTime,
};

/** What the library shows. Pinned instances come first, whatever the order. */
export function visibleInstances(
  instances: readonly InstanceRecord[],
  { query, sort, hideDefaultInstances }: LibraryView,
): InstanceRecord[] {
  // Names are compared in their searchable form, versions as they are. Pinned instances are sorted
  // last because sorting is stable: the chosen order survives within both groups.
  const wanted = searchable(query);
  return instances
    .filter((instance) => !hideDefaultInstances || !isDefaultInstance(instance))
    .filter(
      (instance) =>
        searchable(instance.name).includes(wanted) ||
        getDisplayVersionId(instance).includes(query.trim()),
    )
    .sort(ORDERS[sort])
    .sort(comparePinned);
}

/** Returns 0 for an instance that was never played, so that it comes last. */
function timeOf({ lastPlayed }: InstanceRecord): number {
  // An unreadable date gives NaN, which also becomes 0 here; the subtraction in the comparator
  // would otherwise return NaN.
  return (lastPlayed && Date.parse(lastPlayed)) || 0;
}
