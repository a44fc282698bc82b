/*
 * Holds all saved looks in memory and mirrors them in an index file, with the pictures in a folder
 * beside it. Each change builds a new array, writes the whole index and only then replaces the
 * array in memory. A picture is written before the index that names it and deleted after the index
 * that no longer does. A crash in between thus leaves at most an unused file, which a later start
 * removes if it reads the index completely.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import type { NewSkinPreset, SkinPreset } from '../../../bridge/records/skins.ts';
import { errorMessage } from '../../base/errors.ts';
import { writeBytesAtomic } from '../../base/files/atomic.ts';
import { removeFileSync } from '../../base/files/held-files.ts';
import { createLogger } from '../../base/log.ts';
import { service } from '../../base/service.ts';
import { SKIN_PRESET_DIR, SKIN_PRESET_INDEX_FILE } from '../../core/paths.ts';
import { stripUuidDashes } from '../../core/player-uuid.ts';
import { textureIdOf } from './skin-picture.ts';
import { PRESET_ORDER_STEP, readPresetIndex, writePresetIndex } from './skin-preset-index.ts';

const log = createLogger('Accounts/Presets');

const MAX_PRESETS_PER_ACCOUNT = 200;

/**
 * The saved looks of all Microsoft accounts. Looks with the same picture share its file.
 * When something can't be written, the call fails and changes nothing.
 */
export class SkinPresetStore {
  readonly #indexFile: string;
  readonly #pictureFolder: string;
  readonly #now: () => number;
  #presets: SkinPreset[];

  constructor(options: { indexFile: string; pictureFolder: string; now?: () => number }) {
    this.#indexFile = options.indexFile;
    this.#pictureFolder = options.pictureFolder;
    this.#now = options.now ?? Date.now;
    const { presets, isComplete } = readPresetIndex(this.#indexFile);
    this.#presets = presets;
    // The sweep deletes every file that no loaded look names. After an incomplete read, that would
    // include pictures of looks that were merely not read.
    if (isComplete) this.#sweepPictures();
  }

  /** In the player's order. */
  list(uuid: string): SkinPreset[] {
    // Looks are stored under the id without dashes, so both spellings find them. The filter makes
    // a new array, which the sort may reorder without touching the shared one.
    const accountUuid = stripUuidDashes(uuid);
    return this.#presets
      .filter((preset) => preset.accountUuid === accountUuid)
      .sort((a, b) => a.order - b.order || a.createdAt - b.createdAt);
  }

  get(uuid: string, id: string): SkinPreset | null {
    // A look of another account gives null. The result is the stored object itself, and update and
    // remove rely on that to find it by identity.
    return this.list(uuid).find((preset) => preset.id === id) ?? null;
  }

  findMatching(
    uuid: string,
    worn: { textureId: string; variant: SkinVariant; capeId: string | null },
  ): SkinPreset | null {
    // Without a worn cape, both "keep" and "none" fit. If several looks fit, the first in the
    // player's order wins.
    const fits = ({ textureId, variant, cape }: SkinPreset): boolean =>
      textureId === worn.textureId &&
      variant === worn.variant &&
      (cape.mode === 'keep' || worn.capeId === (cape.mode === 'id' ? cape.id : null));
    return this.list(uuid).find(fits) ?? null;
  }

  /** Null when the account already has the maximum number of looks. */
  create(uuid: string, { bytes, name, variant, cape }: NewSkinPreset): SkinPreset | null {
    const known = this.list(uuid);
    if (known.length >= MAX_PRESETS_PER_ACCOUNT) return null;
    // The list is sorted, so its last look has the highest order: after 0 and 2000 comes 3000.
    // Counting the looks instead could repeat a number once one was removed.
    const last = known.at(-1);
    const now = this.#now();
    const preset: SkinPreset = {
      id: randomUUID(),
      accountUuid: stripUuidDashes(uuid),
      name: name?.trim() ?? '',
      ...this.#keepPicture(bytes),
      variant,
      cape,
      createdAt: now,
      updatedAt: now,
      order: last ? last.order + PRESET_ORDER_STEP : 0,
    };
    this.#save([...this.#presets, preset]);
    return preset;
  }

  /** Null when there is no such look. */
  update(uuid: string, id: string, changes: Partial<NewSkinPreset>): SkinPreset | null {
    const old = this.get(uuid, id);
    if (!old) return null;
    const { bytes, name, variant, cape } = changes;
    // Later spreads win over the old values, and a change that is absent adds nothing. An empty
    // name does count as a change, since only undefined is skipped.
    const changed: SkinPreset = {
      ...old,
      ...(name !== undefined && { name: name.trim() }),
      ...(variant && { variant }),
      ...(cape && { cape }),
      ...(bytes && this.#keepPicture(bytes)),
      updatedAt: this.#now(),
    };
    this.#save(this.#presets.map((preset) => (preset === old ? changed : preset)));
    // If the picture stayed the same, the changed look still names this file and it is kept.
    this.#dropPicture(old.file);
    return changed;
  }

  remove(uuid: string, id: string): boolean {
    const removed = this.get(uuid, id);
    if (!removed) return false;
    // Saved first: if that throws, both the look and its picture are still there.
    this.#save(this.#presets.filter((preset) => preset !== removed));
    this.#dropPicture(removed.file);
    return true;
  }

  reorder(uuid: string, ids: string[]): void {
    const accountUuid = stripUuidDashes(uuid);
    // Ids that are unknown or belong to another account have no effect, and looks that aren't
    // listed keep their order.
    const orders = new Map(ids.map((id, position) => [id, position * PRESET_ORDER_STEP]));
    const reordered = this.#presets.map((preset) => {
      const order = preset.accountUuid === accountUuid ? orders.get(preset.id) : undefined;
      // An unaffected look stays the same object, which lets the comparison below skip writing
      // when nothing moved.
      return order === undefined || order === preset.order ? preset : { ...preset, order };
    });
    if (reordered.some((preset, i) => preset !== this.#presets[i])) this.#save(reordered);
  }

  getTexture(uuid: string, id: string): Uint8Array | null {
    const preset = this.get(uuid, id);
    if (!preset) return null;
    try {
      return readFileSync(this.#pathOf(preset.file));
    } catch (error) {
      log.warn(`The picture of skin preset ${id} is missing:`, errorMessage(error));
      return null;
    }
  }

  #save(presets: SkinPreset[]): void {
    // The order matters: if writing throws, the looks in memory still match the old index.
    writePresetIndex(this.#indexFile, presets);
    this.#presets = presets;
  }

  #keepPicture(bytes: Uint8Array): Pick<SkinPreset, 'textureId' | 'file'> {
    const textureId = textureIdOf(bytes);
    const file = `${textureId}.png`;
    // The name is the hash of the content, so a file that already exists needs no second write.
    if (!existsSync(this.#pathOf(file))) writeBytesAtomic(this.#pathOf(file), bytes);
    return { textureId, file };
  }

  /** Deletes a picture that no look uses any more. The index must already be saved without it. */
  #dropPicture(file: string): void {
    // Looks of all accounts are searched, because they share files.
    if (this.#presets.some((preset) => preset.file === file)) return;
    try {
      removeFileSync(this.#pathOf(file));
    } catch (error) {
      // The launcher tries again at its next start.
      log.debug(`Failed to delete ${file}:`, errorMessage(error));
    }
  }

  #sweepPictures(): void {
    let files: string[];
    try {
      files = readdirSync(this.#pictureFolder);
    } catch {
      // No folder yet: nothing to sweep.
      return;
    }
    for (const file of files) this.#dropPicture(file);
  }

  #pathOf(file: string): string {
    return path.join(this.#pictureFolder, file);
  }
}

export const getSkinPresetStore = service(
  () => new SkinPresetStore({ indexFile: SKIN_PRESET_INDEX_FILE, pictureFolder: SKIN_PRESET_DIR }),
);
