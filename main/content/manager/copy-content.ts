/*
 * Copies chosen items from one instance to another and lists the copies in the target's manifest.
 * Questions to the platforms come first, without a lock; then both manifests are read under the
 * lock, each item is checked and copied in turn, and the target's manifest is saved once at the
 * end. An item that is skipped or fails doesn't stop the others, and the result reports it with
 * its reason.
 */
import { existsSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isKeptAside } from '../../../bridge/kept-aside.ts';
import type { ContentItem } from '../../../bridge/records/content.ts';
import type {
  BulkContentError,
  BulkContentResult,
  ContentSelector,
} from '../../../bridge/records/content-changes.ts';
import type { InstanceRecord } from '../../../bridge/records/instances.ts';
import { haveSameBytes } from '../../base/files/hash.ts';
import { replaceFile } from '../../base/files/replace-file.ts';
import { safeJoinInside } from '../../base/files/safe-paths.ts';
import { withContentLock } from '../../core/instance-lock.ts';
import { getInstances } from '../../core/registry.ts';
import { refuseMissingFolder } from '../../gamefiles/missing-folder.ts';
import { failureOf, refused, selectItems } from './bulk-change.ts';
import {
  contentFolderFor,
  freeCopyName,
  isPresent,
  itemContentFolder,
  itemPath,
} from './content-folders.ts';
import { loadContentManifest, saveContentManifest } from './content-manifest.ts';
import { isFromProject } from './content-selectors.ts';
import { isInstanceRunning, type ContentTools } from './content-tools.ts';
import { isEdited, listAsOwn } from './edited-content.ts';
import { findInUseFromElsewhere } from './install-content.ts';
import { listNewFiles } from './reconcile-content.ts';

/**
 * A named pair, since two records of the same type could be swapped unnoticed as separate
 * arguments.
 */
interface Places {
  source: InstanceRecord;
  target: InstanceRecord;
}

/** Copies items into another instance. The source may be running. */
export async function copyContentToInstance(
  sourceId: string,
  targetId: string,
  selectors: readonly ContentSelector[],
  tools: ContentTools,
): Promise<BulkContentResult> {
  const source = getInstances().getInstance(sourceId);
  const target = getInstances().getInstance(targetId);
  if (!source || !target || sourceId === targetId) return refused('instance_not_found');
  if (isInstanceRunning(target)) return refused('instance_running');

  await listNewFiles(targetId, tools);
  // Asks the platforms before taking the lock: their answers may take half a minute.
  const chosen = selectItems(loadContentManifest(sourceId), selectors).entries;
  const mods = chosen.filter(({ contentType }) => contentType === 'mod');
  const elsewhere = await findInUseFromElsewhere(target, mods, tools);
  // Covers the source too, so that its entries and files hold still while they are copied. The
  // content lock is enough, because worlds, which need the files lock elsewhere, are skipped
  // below.
  return withContentLock([sourceId, targetId], async () => {
    // Selected a second time because the manifest may have changed during the wait. Only this
    // round's `failed` is reported; the first selection used just the entries.
    const { entries, failed } = selectItems(loadContentManifest(sourceId), selectors);
    const manifest = loadContentManifest(targetId);
    // An entry that the target keeps aside doesn't count as installed, so it doesn't block a copy.
    // It still stays in `manifest.content` and is saved again.
    const installed = manifest.content.filter((item) => !isKeptAside(target, item));
    const skipped: typeof failed = [];
    const copies: ContentItem[] = [];
    for (const item of entries) {
      try {
        // Inside the `try`, so that a file that can't be checked counts as a failure of this item
        // alone.
        const isOwn = await isPlayersOwn(source, item);
        const reason = isOwn
          ? await reasonToSkipOwn(item, { source, target }, installed)
          : reasonToSkip(item, installed, elsewhere);
        if (reason) {
          skipped.push(failureOf(item, reason));
          continue;
        }
        const copied = await copyItem(item, { source, target }, tools.now());
        const copy = isOwn ? await listAsOwn(target, copied, tools.now()) : copied;
        copies.push(copy);
        // So that the same file isn't copied twice.
        installed.push(copy);
      } catch (error) {
        failed.push(failureOf(item, error));
      }
    }
    if (copies.length > 0) {
      // Waits until all copies are made, because they may need each other. If A requires B and A
      // is copied first, B isn't there yet at that point; here both ids are in the set, so A's
      // reference becomes installed.
      const present = new Set(installed.map(({ projectId }) => projectId));
      for (const ref of copies.flatMap(({ dependencies }) => dependencies)) {
        ref.installed = present.has(ref.projectId);
      }
      manifest.content.push(...copies);
      saveContentManifest(targetId, manifest);
    }
    return { ok: copies.length, failed, skipped };
  });
}

/** Whether an item is a resource, shader or data pack that no platform has, or an edited one. */
async function isPlayersOwn(instance: InstanceRecord, item: ContentItem): Promise<boolean> {
  // Mods never count as the player's own here, not even local ones: they are compared by project
  // and hash, not byte by byte.
  if (item.contentType === 'mod' || item.contentType === 'world') return false;
  return item.source === 'local' || isEdited(instance, item);
}

/** Skips the file only if the same bytes are there already, under whatever name. */
async function reasonToSkipOwn(
  item: ContentItem,
  { source, target }: Places,
  installed: readonly ContentItem[],
): Promise<BulkContentError | undefined> {
  // Entries without a file are left out, as there would be nothing to compare.
  const alike = installed.filter(
    (other) => other.contentType === item.contentType && isPresent(target, other),
  );
  for (const other of alike) {
    const isSame = await haveSameBytes(itemPath(source, item), itemPath(target, other));
    if (isSame) return 'already_installed';
  }
  return undefined;
}

/**
 * The order decides the reason. Another version of an installed project gives `already_installed`,
 * though its bytes differ; the same file listed under another project gives `duplicate_source`.
 */
function reasonToSkip(
  item: ContentItem,
  installed: readonly ContentItem[],
  elsewhere: readonly ContentItem[],
): BulkContentError | undefined {
  if (item.contentType === 'world') return 'unsupported_content_type';
  if (installed.some((other) => isFromProject(other, item))) return 'already_installed';
  if (elsewhere.some((other) => isFromProject(other, item))) return 'duplicate_source';
  const { sha1 } = item.fileHash;
  // Without the test for an empty `sha1`, two items that both lack a hash would count as the same
  // file.
  const isSameFile = sha1 && installed.some((other) => other.fileHash.sha1 === sha1);
  return isSameFile ? 'duplicate_source' : undefined;
}

/**
 * Puts the file in place first and then returns its entry, which the caller has to save. If
 * copying fails, no entry exists.
 */
async function copyItem(
  item: ContentItem,
  { source, target }: Places,
  now: Date,
): Promise<ContentItem> {
  const file = itemPath(source, item);
  // The message is itself one of the error codes, which `satisfies` checks at compile time.
  if (!existsSync(file)) throw new Error('source_file_missing' satisfies BulkContentError);
  refuseMissingFolder(target);
  // If the target's loader ignores the mod's subfolder, the copy goes into "mods" itself.
  const isLost = isKeptAside(target, item) && !isKeptAside(source, item);
  const folder = isLost
    ? contentFolderFor(item.contentType)
    : itemContentFolder(item.filePath, item.contentType);
  const { dir, base } = path.parse(safeJoinInside(target.directory, folder, item.filename));
  await mkdir(dir, { recursive: true });
  // The name may differ from `item.filename`, so both `filePath` and `filename` below are built
  // from this one.
  const filename = freeCopyName(dir, base);
  await replaceFile(path.join(dir, filename), (temporary) => copyFile(file, temporary));
  const time = now.toISOString();
  // The clone must be deep: the caller later sets `installed` on the dependencies, which would
  // otherwise change the source's entry too. The copy counts as the user's even if the source got
  // the item from a modpack, and both times are those of the copying.
  return {
    ...structuredClone(item),
    filePath: `${folder}/${filename}`,
    filename,
    origin: 'user',
    installedAt: time,
    updatedAt: time,
  };
}
