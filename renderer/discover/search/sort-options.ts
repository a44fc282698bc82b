/*
 * Pairs each sort order with its label, read from the messages on every call, in the order listed.
 */
import type { SearchSort } from '../../../bridge/records/content.ts';
import { m } from '../../messages/messages.ts';

export function sortOptions(): { value: SearchSort; label: string }[] {
  return [
    { value: 'relevance', label: m.sort_relevance() },
    { value: 'downloads', label: m.sort_downloads() },
    { value: 'updated', label: m.sort_updated() },
    { value: 'newest', label: m.sort_newest() },
  ];
}
