import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem, ContentManifest, Project } from '../../../bridge/records/content.ts';
import type {
  FileIdentity,
  ReconcileResult,
  UnmanagedFile,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { isSwitchedOff } from '../../../bridge/switched-off.ts';
import { within } from '../../base/clock.ts';
import { withContentLock } from '../../core/instance-lock.ts';
import { getInstallations, getInstances } from '../../core/registry.ts';
import { lookUpProjects, type ProjectRef } from '../platforms/project-lookup.ts';
import { isGone } from './content-folders.ts';
import {
  emptyContentManifest,
  loadContentManifest,
  saveContentManifest,
} from './content-manifest.ts';
import { isInstanceRunning, type ContentTools } from './content-tools.ts';
import { hashFields, newFoundItem } from './found-item.ts';
import { hashFiles, identifyFilesByHash, type IdentifiedFile } from './identify-files.ts';
import { followRenamedFiles } from './renamed-files.ts';
import { scanRawUnmanagedFiles } from './unmanaged-files.ts';

/** How long to wait for the platforms before going on without their answer. */
const PATIENCE_MS = 10_000;

const NO_CHANGES = { added: 0, addedLocal: 0, upgraded: 0, backfilled: 0, removed: 0 };

type Counts = typeof NO_CHANGES;

/** Matches the manifest to the files on disk, but not while the game or an installation runs. */
export async function refreshAndReconcile(
  instanceId: string,
  tools: ContentTools,
): Promise<ReconcileResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return { ...NO_CHANGES, manifest: emptyContentManifest() };
  if (isInstanceRunning(instance) || getInstallations().isInstalling(instanceId)) {
    return { ...NO_CHANGES, manifest: loadContentManifest(instanceId) };
  }
  return reconcileInstalling(instanceId, tools);
}

/** Like `refreshAndReconcile`, but also works while the game or an installation runs. */
export async function reconcileInstalling(
  instanceId: string,
  tools: ContentTools,
): Promise<ReconcileResult> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return { ...NO_CHANGES, manifest: emptyContentManifest() };
  // Platforms are asked before locking, so that a slow one doesn't stop the player's changes.
  const answers = await askPlatforms(instance, loadContentManifest(instanceId), tools);
  return withContentLock(instanceId, async () => {
    const manifest = loadContentManifest(instanceId);
    if (!getInstances().getInstance(instanceId)) return { ...NO_CHANGES, manifest };
    const renamed = await followRenamedFiles(instance, manifest);
    const counts = await reconcile(instance, manifest, answers);
    if (renamed > 0 || Object.values(counts).some((count) => count > 0)) {
      manifest.schemaVersion = 1;
      saveContentManifest(instanceId, manifest);
    }
    return { ...counts, manifest };
  });
}

/**
 * Adds the instance's unlisted files to its manifest, so that none is installed twice. If the game
 * uses none of these files, this changes nothing and returns false.
 */
export async function listNewFiles(instanceId: string, tools: ContentTools): Promise<boolean> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return false;
  const unlisted = await scanRawUnmanagedFiles(instance, loadContentManifest(instanceId));
  const isUnused = (file: UnmanagedFile): boolean =>
    isSwitchedOff(file.filename) || isKeptAside(instance, file);
  if (unlisted.every(isUnused)) return false;
  await reconcileFound(unlisted, instance, { patienceMs: PATIENCE_MS, tools });
  return true;
}

/** Like `reconcileInstalling`, but after `patienceMs` it goes on in the background. */
export async function reconcileWithin(
  patienceMs: number,
  instanceId: string,
  tools: ContentTools,
): Promise<void> {
  const instance = getInstances().getInstance(instanceId);
  if (!instance) return;
  const unlisted = await scanRawUnmanagedFiles(instance, loadContentManifest(instanceId));
  await reconcileFound(unlisted, instance, { patienceMs, tools });
}

async function reconcileFound(
  unlisted: readonly UnmanagedFile[],
  instance: InstanceRecord,
  { patienceMs, tools }: { patienceMs: number; tools: ContentTools },
): Promise<void> {
  // Hashes the files first, so that a slow disk doesn't use up the time for the platforms.
  await hashFiles(
    instance,
    unlisted.map(({ filePath }) => filePath),
  );
  await within(patienceMs, reconcileInstalling(instance.id, tools), tools.clock);
}

interface Answers {
  /** What platforms know of files, by SHA-512 and not by path: files may be renamed meanwhile. */
  identities: ReadonlyMap<string, FileIdentity | undefined>;
  projectOf: (ref: ProjectRef) => Project | undefined;
  now: Date;
}

async function askPlatforms(
  instance: InstanceRecord,
  manifest: ContentManifest,
  tools: ContentTools,
): Promise<Answers> {
  const unmanaged = await scanRawUnmanagedFiles(instance, manifest);
  const paths = [...unmanaged, ...manifest.content.filter(isLocal)].map(({ filePath }) => filePath);
  const [files, projectOf] = await Promise.all([
    identifyFilesByHash(instance, paths, tools),
    lookUpProjects(manifest.content.filter(isBare), tools.platforms),
  ]);
  const identities = new Map(
    Array.from(files.values(), ({ sha512, identified }) => [sha512, identified]),
  );
  return { identities, projectOf, now: tools.now() };
}

/** Whether an item's project is unknown. Files of modpacks may have a source, but no project. */
function isLocal({ source, projectId }: ContentItem): boolean {
  return source === 'local' || projectId === '';
}

/** Whether an item has no description yet, which its platform could give. */
function isBare({ source, projectId, description }: ContentItem): boolean {
  return source !== 'local' && projectId !== '' && !description;
}

async function reconcile(
  instance: InstanceRecord,
  manifest: ContentManifest,
  { identities, projectOf, now }: Answers,
): Promise<Counts> {
  const removed = dropGone(instance, manifest);
  const unmanaged = await scanRawUnmanagedFiles(instance, manifest);
  const locals = manifest.content.filter(isLocal);
  const paths = [...unmanaged, ...locals].map(({ filePath }) => filePath);
  const files = new Map(
    (await hashFiles(instance, paths)).map((file) => [
      file.filePath,
      { ...file, identified: identities.get(file.sha512) },
    ]),
  );
  return {
    ...addFound(manifest, unmanaged, { files, now }),
    upgraded: upgradeLocals(locals, { files, now }),
    backfilled: fillInDescriptions(manifest, { projectOf, now }),
    removed,
  };
}

/** Returns how many items had lost their file. */
function dropGone(instance: InstanceRecord, manifest: ContentManifest): number {
  const gone = manifest.content.filter((item) => isGone(instance, item));
  manifest.content = manifest.content.filter((item) => !gone.includes(item));
  const fromModpack = gone.filter(({ origin }) => origin === 'modpack');
  if (fromModpack.length > 0) {
    // These items are remembered, since the player may only have moved their folder away.
    manifest.awayFromModpack = [...(manifest.awayFromModpack ?? []), ...fromModpack];
  }
  return gone.length;
}

interface Findings {
  files: ReadonlyMap<string, IdentifiedFile>;
  now: Date;
}

/** Adds a project's second copy, too: the game finds both copies, so the player must see both. */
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

/** A platform may know a file by now that it didn't know when the player added it. */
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

function fillInDescriptions(
  { content }: ContentManifest,
  { projectOf, now }: Pick<Answers, 'projectOf' | 'now'>,
): number {
  let count = 0;
  for (const item of content.filter(isBare)) {
    const { name, summary, author, iconUrl } = projectOf(item) ?? {};
    if (!summary) continue;
    const told = { name: name || item.name, description: summary, updatedAt: now.toISOString() };
    Object.assign(item, { author, iconUrl, ...item, ...told });
    count++;
  }
  return count;
}
