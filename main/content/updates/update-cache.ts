/*
 * Keeps the results of the last update checks in one JSON file per instance. Mods and modpack are
 * checked separately but share that file, so saving one reads the other back first. Errors in
 * reading or writing never reach the caller.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { CachedUpdates } from '../../../bridge/records/content.ts';
import { errorMessage } from '../../base/errors.ts';
import { isJsonObject, writeJsonWithBackup } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { updateCheckCachePath } from '../manager/content-caches.ts';

const log = createLogger('Content/UpdateCheckCache');

/**
 * A file with another number counts as never checked, so raise it when the stored shape changes.
 */
const SCHEMA_VERSION = 1;

/** What the last checks of an instance found. What can't be read counts as never checked. */
export function loadUpdateCheckCache(instanceId: string): CachedUpdates {
  const file = updateCheckCachePath(instanceId);
  try {
    const stored: unknown = existsSync(file) && JSON.parse(readFileSync(file, 'utf8'));
    if (isJsonObject(stored) && stored.schemaVersion === SCHEMA_VERSION) {
      return {
        mods: isModCheck(stored.mods) ? stored.mods : null,
        modpack: isModpackCheck(stored.modpack) ? stored.modpack : null,
      };
    }
  } catch (error) {
    log.debug(`Ignoring unreadable update cache for ${instanceId}`, errorMessage(error));
  }
  return { mods: null, modpack: null };
}

/** If only `mods` or `modpack` is given, the other one stays as stored. Errors are only logged. */
export function saveUpdateCheckCache(instanceId: string, found: Partial<CachedUpdates>): void {
  try {
    // `found` must come last to replace the stored half. A check with `update: null` replaces an
    // earlier find, too.
    writeJsonWithBackup(updateCheckCachePath(instanceId), {
      schemaVersion: SCHEMA_VERSION,
      ...loadUpdateCheckCache(instanceId),
      ...found,
    });
  } catch (error) {
    log.debug(`Failed to persist update cache for ${instanceId}`, errorMessage(error));
  }
}

function isModCheck(value: unknown): value is NonNullable<CachedUpdates['mods']> {
  return isJsonObject(value) && Array.isArray(value.updates) && typeof value.checkedAt === 'number';
}

/**
 * `update` isn't tested, because null is a valid result: checked, and nothing newer.
 */
function isModpackCheck(value: unknown): value is NonNullable<CachedUpdates['modpack']> {
  return isJsonObject(value) && typeof value.checkedAt === 'number';
}
