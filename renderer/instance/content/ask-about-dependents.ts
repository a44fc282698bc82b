/*
 * Looks for installed content that requires the given items and opens the warning only if there is
 * some, so a caller can tell consent from a question that never came up.
 */
import type { ContentItem } from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { contentKey, requiredDependents } from '../../discover/content-items.ts';
import { contentStore } from '../../discover/content-store.svelte.ts';
import {
  dependentsWarningStore,
  type DependentsWarning,
} from '../../discover/install/dependents-warning-store.svelte.ts';

/** If other content needs these items, asks whether to go on. If none does, returns "unneeded". */
export async function askAboutDependents(
  action: DependentsWarning['action'],
  items: readonly ContentItem[],
): Promise<'unneeded' | 'accepted' | 'refused'> {
  const dependents = requiredDependents(items, contentStore.contentInUse);
  if (dependents.length === 0) return 'unneeded';
  // The search above takes every item, but the dialog names items with the same key once.
  const targets = uniqueBy(items, contentKey);
  const isAccepted = await dependentsWarningStore.open({ action, targets, dependents });
  return isAccepted ? 'accepted' : 'refused';
}
