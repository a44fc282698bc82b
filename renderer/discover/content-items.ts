import { errorMessage } from '../../bridge/error-message.ts';
import type { BulkContentResult, ContentSelector } from '../../bridge/records/content-changes.ts';
import type { ContentItem, ContentType } from '../../bridge/records/content.ts';
import { uniqueBy } from '../../bridge/unique-by.ts';

/** Returns a key for the item's project. All copies of a project have the same key. */
export function contentKey({ source, projectId }: Pick<ContentItem, 'source' | 'projectId'>) {
  return `${source}|${projectId}`;
}

export function toContentSelector({ projectId, source, filePath }: ContentItem): ContentSelector {
  return { projectId, source, filePath };
}

/** The enabled items that need one of the `targets`, each project once. */
export function requiredDependents(
  targets: readonly ContentItem[],
  installed: readonly ContentItem[],
): ContentItem[] {
  const paths = new Set(targets.map(({ filePath }) => filePath));
  const others = installed.filter(({ enabled, filePath }) => enabled && !paths.has(filePath));
  // A project isn't `leaving` if another enabled copy of it stays.
  const leaving = new Set(targets.map(contentKey));
  for (const item of others) leaving.delete(contentKey(item));
  const dependents = others.filter(({ source, dependencies }) =>
    dependencies.some(
      ({ type, projectId }) =>
        type === 'required' && leaving.has(contentKey({ source, projectId })),
    ),
  );
  return uniqueBy(dependents, contentKey);
}

/** The result of a bulk request that failed as a whole. */
export function bulkFailure(failure: unknown): Pick<BulkContentResult, 'failed'> {
  const error = errorMessage(failure) || 'Bulk operation failed';
  return { failed: [{ projectId: '', name: '', filename: '', error }] };
}

/** Modrinth gives data packs the type "mod": if a data pack is wanted, `type` is ignored. */
export function normalizeProjectType(
  type: ContentType | undefined,
  wanted: ContentType,
): ContentType {
  return wanted === 'datapack' ? wanted : (type ?? wanted);
}

/** Expects the error message of a failed request to a platform. */
export function isNotFoundError(text: string): boolean {
  return /http-4xx.*\b404\b/is.test(text);
}
