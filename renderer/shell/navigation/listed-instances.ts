/*
 * Chooses which instances the navigation lists, and words the game type and version of one.
 */
import { isDefaultInstance } from '../../../bridge/default-instances.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { getGameTypeLabel } from '../../library/instances/game-type-labels.ts';
import {
  instancesStore,
  shownGameVersion,
} from '../../library/instances/instances-store.svelte.ts';
import { libraryPrefsStore } from '../../library/instances/library-prefs-store.svelte.ts';

/** The instances that the navigation shows, in its order. */
export function listedInstances(): readonly InstanceRecord[] {
  // Both stores are read at each call, so a reactive caller follows either. Filtering keeps the
  // order of `sortedInstances`.
  const { sortedInstances } = instancesStore;
  return libraryPrefsStore.hideDefaultInstances
    ? sortedInstances.filter((instance) => !isDefaultInstance(instance))
    : sortedInstances;
}

/** "Fabric 1.21.4" */
export function gameAndVersionOf(instance: InstanceRecord): string {
  // `trim` removes the space that is left over if one part is empty.
  return `${getGameTypeLabel(instance.gameType)} ${shownGameVersion(instance)}`.trim();
}
