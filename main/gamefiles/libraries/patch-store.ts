/*
 * Supplies the library patches from memory, from a file or from the network, in that order.
 * `getPatches` answers from memory until the lifetime of the current set ends, then turns to the
 * stored copy, and sends a request only if that copy is too old or has an earlier date than the
 * built-in set. A fetched set is written to the file and kept for a day. If the request fails, the
 * newer of the stored and the built-in set serves for a shorter time.
 */
import { isFresh } from '../../../bridge/is-fresh.ts';
import { errorMessage } from '../../base/errors.ts';
import { readJsonWithBackup, writeJsonWithBackup } from '../../base/files/json-backup.ts';
import { createLogger } from '../../base/log.ts';
import { fetchJson } from '../../base/network/fetch-with-retry.ts';
import { service } from '../../base/service.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { LIBRARY_PATCHES_FILE } from '../../core/paths.ts';
import { builtInPatches } from './built-in-patches.ts';
import type { LibraryPatchSet } from './library-patches.ts';

const log = createLogger('LibraryPatches');

const LIFETIME_MS = 24 * 60 * 60 * 1000;
/** After a failed request, the patches aren't requested again for this long. */
const FALLBACK_LIFETIME_MS = 15 * 60 * 1000;

interface StoredPatches {
  /** Milliseconds since the epoch. */
  fetchedAt: number;
  data: LibraryPatchSet;
}

/** The library patches: fetched once a day, with the stored or the built-in ones to fall back on. */
export class LibraryPatchStore {
  readonly #file: string;
  readonly #now: () => number;
  /**
   * `since` is when the set was fetched or, for a fallback, when the request failed.
   */
  #current: { patches: LibraryPatchSet; since: number; lifetimeMs: number } | undefined;

  constructor({ file, now = Date.now }: { file: string; now?: () => number }) {
    this.#file = file;
    this.#now = now;
  }

  /** Never fails. */
  async getPatches(): Promise<LibraryPatchSet> {
    const now = this.#now();
    const known = this.#current;
    if (known && isFresh(known.since, known.lifetimeMs, now)) return known.patches;

    const stored = readJsonWithBackup(this.#file, isStoredPatches)?.data;
    const builtIn = builtInPatches();
    // With equal dates the stored copy wins.
    const fallback = stored && timeOf(stored.data) >= timeOf(builtIn) ? stored.data : builtIn;
    if (stored && fallback === stored.data && isFresh(stored.fetchedAt, LIFETIME_MS, now)) {
      // The lifetime counts from the fetch, not from this reading: a copy fetched 23 hours ago
      // lasts one more hour.
      return this.#keep(fallback, stored.fetchedAt, LIFETIME_MS);
    }
    try {
      const fetched = await fetchPatches();
      // A failed write is only logged, so the fetched set is used all the same.
      this.#store({ fetchedAt: now, data: fetched });
      return this.#keep(fetched, now, LIFETIME_MS);
    } catch (error) {
      log.warn('Failed to fetch library patches, using fallback:', errorMessage(error));
      return this.#keep(fallback, now, FALLBACK_LIFETIME_MS);
    }
  }

  #keep(patches: LibraryPatchSet, since: number, lifetimeMs: number): LibraryPatchSet {
    this.#current = { patches, since, lifetimeMs };
    return patches;
  }

  #store(patches: StoredPatches): void {
    try {
      writeJsonWithBackup(this.#file, patches);
    } catch (error) {
      // After a restart, the launcher fetches the patches again.
      log.debug('Failed to store library patches:', errorMessage(error));
    }
  }
}

export const getLibraryPatchStore = service(
  () => new LibraryPatchStore({ file: LIBRARY_PATCHES_FILE }),
);

async function fetchPatches(): Promise<LibraryPatchSet> {
  const address = endpointTable.LIBRARY_PATCHES_URL;
  // Thrown inside the `try` of `getPatches`, so this too ends in the fallback.
  if (!address) throw new Error('their service has no address');
  const fetched = await fetchJson(address);
  if (!isPatchSet(fetched)) throw new Error('Invalid library-patches payload');
  return fetched;
}

function isStoredPatches(value: unknown): value is StoredPatches {
  // `?? {}` lets null be taken apart like an object without fields, which the check then refuses.
  const { fetchedAt, data } = (value ?? {}) as Partial<StoredPatches>;
  return typeof fetchedAt === 'number' && isPatchSet(data);
}

function isPatchSet(value: unknown): value is LibraryPatchSet {
  const { formatVersion, patches } = (value ?? {}) as Partial<LibraryPatchSet>;
  return formatVersion === 1 && Array.isArray(patches);
}

function timeOf({ updatedAt }: LibraryPatchSet): number {
  // `Date.parse` returns NaN for text that is no date, and `>=` is false for NaN on either side.
  // With 0, such a set counts as dated 1970.
  return Date.parse(updatedAt) || 0;
}
