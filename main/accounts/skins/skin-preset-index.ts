/*
 * Reads and writes the index of saved looks, and turns its old form into the current one. What the
 * file or its backup holds is either converted or filtered entry by entry, so one bad look doesn't
 * cost the others. Besides the looks, the caller learns whether anything may be absent, because
 * the store deletes unused pictures on that word. A conversion is written back at once, and later
 * reads then take the ordinary path.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import type { PresetCape, SkinPreset } from '../../../bridge/records/skins.ts';
import { errorMessage } from '../../base/errors.ts';
import {
  backupPath,
  isJsonObject,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../../base/files/json-backup.ts';
import { isSafeName } from '../../base/files/names.ts';
import { createLogger } from '../../base/log.ts';

const log = createLogger('Accounts/Presets');

const INDEX_VERSION = 2;
/**
 * The gap between neighbours in the order: positions 0, 1 and 2 get 0, 1000 and 2000.
 */
export const PRESET_ORDER_STEP = 1000;

export interface SkinPresetIndex {
  presets: SkinPreset[];
  /** Whether every saved look was read. Only then is it certain which pictures are unused. */
  isComplete: boolean;
}

/** The form of the index file before version 2. */
interface LegacySavedSkinIndex {
  skins: LegacySavedSkin[];
}

interface LegacySavedSkin {
  /** SHA-1 of the picture. */
  id: string;
  accountUuid: string;
  name?: string;
  file: string;
  variant: SkinVariant;
  capeId?: string;
  addedAt: number;
}

/** Reads the saved looks of all accounts, and converts a file that still has the old form. */
export function readPresetIndex(file: string): SkinPresetIndex {
  const read = readJsonWithBackup(file, isJsonObject);
  if (!read) {
    if (existsSync(file) || existsSync(backupPath(file))) {
      log.error(`Failed to read skin presets at ${file}; treating as empty`);
    }
    return { presets: [], isComplete: false };
  }
  const { data: stored, source } = read;
  // Conversion drops entries that fail the check, so its result never counts as complete. A later
  // read of the converted file can.
  if (isLegacyIndex(stored)) return { presets: convert(file, stored), isComplete: false };

  const { version, presets } = stored;
  if (typeof version === 'number' && version > INDEX_VERSION) {
    log.warn(`Skin preset index is version ${version}; loading what we understand`);
  }
  const entries: unknown[] = Array.isArray(presets) ? presets : [];
  const valid = entries.filter(isPreset);
  // A backup may lack the newest look, and a dropped entry may still own a picture. With three
  // entries of which two are valid, this is false and no picture may be deleted.
  const isComplete =
    source === 'live' &&
    version === INDEX_VERSION &&
    Array.isArray(presets) &&
    valid.length === entries.length;
  return { presets: valid, isComplete };
}

export function writePresetIndex(file: string, presets: SkinPreset[]): void {
  writeJsonWithBackup(file, { version: INDEX_VERSION, presets });
}

function isLegacyIndex(
  stored: Record<string, unknown>,
): stored is Record<string, unknown> & LegacySavedSkinIndex {
  return stored.version === undefined && Array.isArray(stored.skins);
}

function convert(file: string, { skins }: LegacySavedSkinIndex): SkinPreset[] {
  // The sort must come before the mapping, since the position becomes the order: looks added at
  // 10, 30 and 20 get 2000, 0 and 1000.
  const presets = skins
    .filter(isJsonObject)
    .map((skin) => skin as unknown as LegacySavedSkin)
    .sort((a, b) => b.addedAt - a.addedAt)
    .map(fromSavedSkin)
    .filter(isPreset);
  try {
    writePresetIndex(file, presets);
    log.info(`Migrated ${presets.length} saved skins to presets`);
  } catch (error) {
    // The old form stays, and the launcher converts it again at its next start.
    log.warn('Failed to write the migrated skin presets:', errorMessage(error));
  }
  return presets;
}

/**
 * The old id is the picture's hash, so it becomes the texture id. The look gets a random id of its
 * own, which keeps two looks with one picture apart.
 */
function fromSavedSkin(skin: LegacySavedSkin, position: number): SkinPreset {
  const { id, accountUuid, name, file, variant, capeId, addedAt } = skin;
  return {
    id: randomUUID(),
    accountUuid,
    name: typeof name === 'string' ? name.trim() : '',
    textureId: id,
    file,
    variant,
    cape: capeId ? { mode: 'id', id: capeId } : { mode: 'keep' },
    createdAt: addedAt,
    updatedAt: addedAt,
    order: position * PRESET_ORDER_STEP,
  };
}

function isPreset(value: unknown): value is SkinPreset {
  if (!isJsonObject(value)) return false;
  const { id, accountUuid, name, textureId, file, variant, cape } = value;
  return (
    isFilledText(id) &&
    [accountUuid, name, textureId].every((text) => typeof text === 'string') &&
    // The file's name becomes part of a path.
    typeof file === 'string' &&
    isSafeName(file) &&
    (variant === 'classic' || variant === 'slim') &&
    isCape(cape) &&
    [value.createdAt, value.updatedAt, value.order].every((number) => typeof number === 'number')
  );
}

function isCape(value: unknown): value is PresetCape {
  if (!isJsonObject(value)) return false;
  const { mode, id } = value;
  // Only the mode "id" needs an id, and an empty one is refused.
  return mode === 'keep' || mode === 'none' || (mode === 'id' && isFilledText(id));
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
