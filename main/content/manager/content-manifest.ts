/*
 * Reads and writes the JSON file that records an instance's content. Loading and the check before
 * saving both go through `readManifest`, which parses, validates and removes repeated paths.
 * Nothing here takes a lock, so whoever loads, changes and saves a manifest must hold one over the
 * whole span, as `copyContentToInstance` does.
 */
import { existsSync, readFileSync } from 'node:fs';
import type {
  ContentDependencyRef,
  ContentManifest,
  ProjectDependency,
} from '../../../bridge/records/content.ts';
import { uniqueBy } from '../../../bridge/unique-by.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { retryWhileHeldSync } from '../../base/files/held-files.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { keepDamaged } from '../../base/files/keep-damaged.ts';
import { pathKey } from '../../base/files/safe-paths.ts';
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';

const log = createLogger('Content/Manifest');

/**
 * A new object each time, because callers push into `content`; a shared one would carry items from
 * one instance to another.
 */
export function emptyContentManifest(): ContentManifest {
  return { schemaVersion: 1, content: [] };
}

/** What lies in an instance's content folders. A manifest that can't be read counts as empty. */
export function loadContentManifest(instanceId: string): ContentManifest {
  const file = getInstances().getManifestPath(instanceId);
  if (!existsSync(file)) return emptyContentManifest();
  try {
    return readManifest(file);
  } catch (error) {
    log.warn(`Failed to parse ${file}, returning empty manifest`, errorMessage(error));
    return emptyContentManifest();
  }
}

/** Fails when the manifest can't be written; the old one then stays. */
export function saveContentManifest(instanceId: string, manifest: ContentManifest): void {
  const instances = getInstances();
  instances.ensureManifestsDirectory();
  const file = instances.getManifestPath(instanceId);
  // Must come before the write. Loading a damaged file gives an empty manifest, so a caller that
  // adds one item and saves would otherwise replace the whole old list with that item.
  if (existsSync(file) && !isReadable(file)) {
    log.warn(`Kept the unreadable manifest as ${keepDamaged(file)}`);
  }
  writeJsonAtomic(file, manifest);
}

/**
 * Drops dependencies without a project id, such as those that name only a version. Without
 * `isInstalled`, each reference starts as not installed.
 */
export function toContentDependencyRefs(
  dependencies: readonly ProjectDependency[],
  isInstalled: (projectId: string) => boolean = () => false,
): ContentDependencyRef[] {
  return dependencies.flatMap(({ projectId, type }) =>
    projectId ? [{ projectId, type, installed: isInstalled(projectId) }] : [],
  );
}

function isReadable(file: string): boolean {
  try {
    readManifest(file);
    return true;
  } catch {
    return false;
  }
}

function readManifest(file: string): ContentManifest {
  // Only the reading is retried; text that doesn't parse fails at once.
  const manifest: unknown = JSON.parse(retryWhileHeldSync(() => readFileSync(file, 'utf8')));
  if (!isContentManifest(manifest)) throw new Error('It holds no manifest');
  // When a file was replaced, earlier versions of the launcher left the old entry in the manifest.
  const newestFirst = uniqueBy(manifest.content.toReversed(), ({ filePath }) => pathKey(filePath));
  // Entries a (old), b, a (new) become a (new), b, and after the second turn b, a (new): the later
  // entry wins and the order stays.
  return { ...manifest, content: newestFirst.toReversed() };
}

function isContentManifest(value: unknown): value is ContentManifest {
  if (!isJsonObject(value)) return false;
  // A manifest without `awayFromModpack` is valid, but one without `content` isn't. The default
  // doesn't cover null, which fails the array check.
  const { content, awayFromModpack = [] } = value;
  return [content, awayFromModpack].every(
    (items) => Array.isArray(items) && items.every(isContentItem),
  );
}

/** Checks only the fields without which other code would fail. */
function isContentItem(value: unknown): boolean {
  return isJsonObject(value) && typeof value.filePath === 'string' && isJsonObject(value.fileHash);
}
