import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type { ContentSelector } from '../../../bridge/records/content-changes.ts';

/** The items that selectors name, none of them twice, and the selectors that name nothing. */
export function resolveSelectors(
  { content }: ContentManifest,
  selectors: readonly ContentSelector[],
): { entries: ContentItem[]; missing: ContentSelector[] } {
  const entries = new Set<ContentItem>();
  const missing: ContentSelector[] = [];
  for (const selector of selectors) {
    const free = content.filter((item) => !entries.has(item));
    const found =
      free.find(({ filePath }) => filePath === selector.filePath) ??
      free.find((item) => isFromProject(item, selector));
    if (found) entries.add(found);
    else missing.push(selector);
  }
  return { entries: [...entries], missing };
}

export function findItem(
  manifest: ContentManifest,
  selector: ContentSelector,
): ContentItem | undefined {
  return resolveSelectors(manifest, [selector]).entries[0];
}

/** False for an empty `projectId`: all modpack files that no platform knows have an empty one. */
export function isFromProject(
  item: Pick<ContentItem, 'projectId' | 'source'>,
  { projectId, source }: Pick<ContentItem, 'projectId' | 'source'>,
): boolean {
  return projectId !== '' && item.projectId === projectId && item.source === source;
}
