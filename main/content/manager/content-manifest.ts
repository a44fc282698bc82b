import { existsSync, readFileSync } from 'node:fs';
import type { ContentManifest } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeJsonAtomic } from '../../base/files/atomic.ts';
import { isJsonObject } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { getInstances } from '../../core/registry.ts';

const log = createLogger('Content/Manifest');

export function emptyContentManifest(): ContentManifest {
  return { schemaVersion: 1, content: [] };
}

/** What lies in an instance's content folders. A manifest that can't be read counts as empty. */
export function loadContentManifest(instanceId: string): ContentManifest {
  const file = getInstances().getManifestPath(instanceId);
  if (!existsSync(file)) return emptyContentManifest();
  try {
    const manifest: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (isContentManifest(manifest)) return manifest;
    log.warn(`${file} holds no manifest, returning empty manifest`);
  } catch (error) {
    log.warn(`Failed to parse ${file}, returning empty manifest`, errorMessage(error));
  }
  return emptyContentManifest();
}

/** Fails when the manifest can't be written; the one before then stays. */
export function saveContentManifest(instanceId: string, manifest: ContentManifest): void {
  const instances = getInstances();
  instances.ensureManifestsDirectory();
  writeJsonAtomic(instances.getManifestPath(instanceId), manifest);
}

function isContentManifest(value: unknown): value is ContentManifest {
  return isJsonObject(value) && Array.isArray(value.content) && value.content.every(isJsonObject);
}
