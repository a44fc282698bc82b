import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type {
  BulkContentFailure,
  BulkContentResult,
  ContentSelector,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import type { Lock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { resolveSelectors } from './content-selectors.ts';
import { isHeldByGame, isInstanceRunning } from './content-tools.ts';

/** No page shows more items than this; the rest of a longer list is left alone. */
const MAX_SELECTORS = 2000;

/** Changes an item, or throws the error that the player is shown. */
export type Change = (
  item: ContentItem,
  place: { instance: InstanceRecord; manifest: ContentManifest },
) => Promise<'changed' | 'unchanged' | 'removed'>;

/** Changes the selected items one after the other. If one fails, the others are still changed. */
export async function changeMany(
  instanceId: string,
  selectors: readonly ContentSelector[],
  change: Change,
  withLock: Lock,
): Promise<BulkContentResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return refused('instance_not_found');
  if (isInstanceRunning(instance)) return refused('instance_running');

  return withLock(instanceId, async () => {
    const manifest = loadContentManifest(instanceId);
    const { entries, failed } = selectItems(manifest, selectors);
    const removed = new Set<ContentItem>();
    let isChanged = false;
    let ok = 0;
    for (const item of entries) {
      try {
        const outcome = await change(item, { instance, manifest });
        ok++;
        isChanged ||= outcome !== 'unchanged';
        if (outcome === 'removed') removed.add(item);
      } catch (error) {
        // The game may have started since the check above.
        const reason = isHeldByGame(instance, error) ? 'instance_running' : error;
        failed.push(failureOf(item, reason));
      }
    }
    manifest.content = manifest.content.filter((item) => !removed.has(item));
    if (isChanged) saveContentManifest(instanceId, manifest);
    return { ok, failed };
  });
}

export function refused(errorCode: NonNullable<BulkContentResult['errorCode']>): BulkContentResult {
  return { ok: 0, failed: [], errorCode };
}

/** The items that a request names, and a failure for each selector that names none. */
export function selectItems(
  manifest: ContentManifest,
  selectors: readonly ContentSelector[],
): { entries: ContentItem[]; failed: BulkContentFailure[] } {
  const { entries, missing } = resolveSelectors(manifest, selectors.slice(0, MAX_SELECTORS));
  const failed = missing.map(({ projectId, filePath }) => ({
    projectId,
    name: filePath ?? projectId,
    filename: filePath ?? '',
    error: 'not_found',
  }));
  return { entries, failed };
}

export function failureOf(
  { projectId, name, filename }: ContentItem,
  reason: unknown,
): BulkContentFailure {
  return { projectId, name, filename, error: errorMessage(reason), code: errorCode(reason) };
}
