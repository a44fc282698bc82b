import { errorMessage } from '../../bridge/error-message.ts';
import type { BulkContentResult, ContentSelector } from '../../bridge/records/content-changes.ts';
import type { ContentItem, ContentType } from '../../bridge/records/content.ts';

/** Tells the items of one instance apart. */
export function contentKey({ source, projectId }: Pick<ContentItem, 'source' | 'projectId'>) {
  return `${source}|${projectId}`;
}

export function toContentSelector({ projectId, source, filePath }: ContentItem): ContentSelector {
  return { projectId, source, filePath };
}

/** The items that are in use and can't do without this one. */
export function requiredDependents(
  item: ContentItem,
  installed: readonly ContentItem[],
): ContentItem[] {
  return installed.filter(
    ({ enabled, source, projectId, dependencies }) =>
      enabled &&
      source === item.source &&
      projectId !== item.projectId &&
      dependencies.some((each) => each.type === 'required' && each.projectId === item.projectId),
  );
}

/** What a bulk request that failed as a whole answers. */
export function bulkFailure(failure: unknown): Pick<BulkContentResult, 'failed'> {
  const error = errorMessage(failure) || 'Bulk operation failed';
  return { failed: [{ projectId: '', name: '', filename: '', error }] };
}

/** Modrinth calls data packs mods, so what was looked for decides. */
export function normalizeProjectType(
  type: ContentType | undefined,
  wanted: ContentType,
): ContentType {
  return wanted === 'datapack' ? wanted : (type ?? wanted);
}

/** For the text of a failed request to a platform. */
export function isNotFoundError(text: string): boolean {
  return /http-4xx.*\b404\b/is.test(text);
}
