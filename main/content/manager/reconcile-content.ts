import type { ContentItem, ContentManifest } from '../../../bridge/records/content.ts';
import type { ReconcileResult, UnmanagedFile } from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { getInstallations, getInstances } from '../../core/registry.ts';
import { lookUpProjects } from '../platforms/project-lookup.ts';
import { isPresent } from './content-folders.ts';
import {
  emptyContentManifest,
  loadContentManifest,
  saveContentManifest,
} from './content-manifest.ts';
import { isInstanceRunning, type ContentTools } from './content-tools.ts';
import { hashFields, newFoundItem } from './found-item.ts';
import { identifyFilesByHash, type IdentifiedFile } from './identify-files.ts';
import { withInstanceLock } from './instance-lock.ts';
import { scanRawUnmanagedFiles } from './unmanaged-files.ts';

const NO_CHANGES = { added: 0, addedLocal: 0, upgraded: 0, backfilled: 0, removed: 0 };

type Counts = typeof NO_CHANGES;

/** Makes the manifest say what lies on disk. While a game or an installation uses it, nothing. */
export async function refreshAndReconcile(
  instanceId: string,
  tools: ContentTools,
): Promise<ReconcileResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return { ...NO_CHANGES, manifest: emptyContentManifest() };
  if (isInstanceRunning(instance) || getInstallations().isInstalling(instanceId)) {
    return { ...NO_CHANGES, manifest: loadContentManifest(instanceId) };
  }
  return reconcileImported(instanceId, tools);
}

/** The same for content that was just copied into a new instance whose game still installs. */
export function reconcileImported(
  instanceId: string,
  tools: ContentTools,
): Promise<ReconcileResult> {
  return withInstanceLock(instanceId, async () => {
    const manifest = loadContentManifest(instanceId);
    const instance = getInstances().getInstance(instanceId);
    if (!instance) return { ...NO_CHANGES, manifest };
    const counts = await reconcile(instance, manifest, tools);
    if (Object.values(counts).some((count) => count > 0)) {
      manifest.schemaVersion = 1;
      saveContentManifest(instanceId, manifest);
    }
    return { ...counts, manifest };
  });
}

async function reconcile(
  instance: InstanceRecord,
  manifest: ContentManifest,
  tools: ContentTools,
): Promise<Counts> {
  const before = manifest.content.length;
  manifest.content = manifest.content.filter((item) => isPresent(instance, item));
  const removed = before - manifest.content.length;

  const unmanaged = await scanRawUnmanagedFiles(instance, manifest);
  const locals = manifest.content.filter(({ source }) => source === 'local');
  const paths = [...unmanaged, ...locals].map(({ filePath }) => filePath);
  const files = await identifyFilesByHash(instance, paths, tools);
  return {
    ...addFound(manifest, unmanaged, { files, now: tools.now() }),
    upgraded: upgradeLocals(locals, { files, now: tools.now() }),
    backfilled: await fillInDescriptions(manifest, tools),
    removed,
  };
}

interface Findings {
  files: ReadonlyMap<string, IdentifiedFile>;
  now: Date;
}

/** Also a second copy of a project: the game would find both, so the player must see both. */
function addFound(
  { content }: ContentManifest,
  unmanaged: readonly UnmanagedFile[],
  { files, now }: Findings,
): Pick<Counts, 'added' | 'addedLocal'> {
  const counts = { added: 0, addedLocal: 0 };
  for (const found of unmanaged) {
    const hashes = files.get(found.filePath);
    const identity = hashes?.identified;
    content.push(newFoundItem(found, { hashes, identity, now }));
    if (identity) counts.added++;
    else counts.addedLocal++;
  }
  return counts;
}

/** Platforms learn of files later than players. */
function upgradeLocals(locals: readonly ContentItem[], { files, now }: Findings): number {
  let count = 0;
  for (const item of locals) {
    const file = files.get(item.filePath);
    if (!file?.identified) continue;
    Object.assign(item, file.identified, hashFields(file), { updatedAt: now.toISOString() });
    count++;
  }
  return count;
}

async function fillInDescriptions(
  { content }: ContentManifest,
  { platforms, now }: ContentTools,
): Promise<number> {
  const bare = content.filter(
    ({ source, projectId, description }) => source !== 'local' && projectId && !description,
  );
  const projectOf = await lookUpProjects(bare, platforms);
  const filled = bare.filter((item) => {
    const summary = projectOf(item)?.summary;
    if (summary) Object.assign(item, { description: summary, updatedAt: now().toISOString() });
    return summary;
  });
  return filled.length;
}
