import { readFile, stat, utimes } from 'node:fs/promises';
import path from 'node:path';
import { isFresh } from '../../../bridge/is-fresh.ts';
import type { AccountType } from '../../../bridge/records/accounts.ts';
import { systemClock, type Clock } from '../../base/clock.ts';
import { errorCode, errorMessage } from '../../base/errors.ts';
import { writeBytesAtomic, writeTextAtomic } from '../../base/files/atomic.ts';
import { removeFileSync } from '../../base/files/held-files.ts';
import { isPng } from '../../base/files/png.ts';
import { createLogger } from '../../base/log.ts';
import { FetchError } from '../../base/network/fetch-error.ts';
import { fetchBytes } from '../../base/network/fetch-with-retry.ts';
import { service } from '../../base/service.ts';
import { singleFlight } from '../../base/single-flight.ts';
import { broadcastToWindows } from '../../core/bridge.ts';
import { SKIN_CACHE_DIR } from '../../core/paths.ts';
import { normalizeUuid } from '../../core/player-uuid.ts';
import { fetchSessionProfile, textureUrlFromProfile } from './session-profile.ts';
import { toTextureAddress } from './texture-download.ts';

const log = createLogger('Accounts/Skins');

const SKIN_REVALIDATE_AGE_MS = 1_800_000;
const SKIN_NEGATIVE_WINDOW_MS = 300_000;

interface Player {
  /** As the caller wrote it, with or without dashes. Events send it in this form. */
  uuid: string;
  /** 32 hexadecimal digits. */
  id: string;
  accountType: AccountType;
  /** The account type and the id together. `SkinCache` remembers players by this key. */
  key: string;
}

interface CachedSkin {
  bytes: Uint8Array;
  /** When it was downloaded or last checked, in milliseconds since the epoch. */
  storedAt: number;
}

/** "none": the player's profile names no skin. */
type Download = Uint8Array | 'none' | 'failed';

/**
 * The skin picture of any player, from its file when there is one. No method fails: without a
 * network or a skin they return null.
 */
export class SkinCache {
  readonly #folder: string;
  readonly #clock: Clock;
  readonly #firstFetch = singleFlight<Uint8Array | null>();
  readonly #withoutSkin = new Set<string>();
  readonly #revalidating = new Set<string>();
  readonly #failedAt = new Map<string, number>();

  constructor({ folder, clock = systemClock }: { folder: string; clock?: Clock }) {
    this.#folder = folder;
    this.#clock = clock;
  }

  /** Returns an old skin at once and checks it in the background. */
  async getCachedSkin(uuid: string, accountType: AccountType): Promise<Uint8Array | null> {
    const player = toPlayer(uuid, accountType);
    if (!player) return null;
    const cached = await this.#read(player);
    if (cached) {
      const isCurrent = isFresh(cached.storedAt, SKIN_REVALIDATE_AGE_MS, this.#clock.now());
      if (!isCurrent) void this.#revalidate(player, cached.bytes);
      return cached.bytes;
    }
    if (this.#withoutSkin.has(player.key)) return null;
    return this.#firstFetch(() => this.#fetchFirst(player), player.key);
  }

  /** Asks the services now, and returns the cached skin only if they send none. */
  async forceRefreshSkin(uuid: string, accountType: AccountType): Promise<Uint8Array | null> {
    const player = toPlayer(uuid, accountType);
    if (!player) return null;
    const cached = (await this.#read(player))?.bytes ?? null;
    const fresh = await this.#download(player, { reload: true });
    if (typeof fresh === 'string') return cached;
    if (!cached || !isSame(fresh, cached)) tellChange(player);
    return fresh;
  }

  /** Capes are never cached. */
  async fetchCape(uuid: string, accountType: AccountType): Promise<Uint8Array | null> {
    const player = toPlayer(uuid, accountType);
    if (!player) return null;
    let url: string | undefined;
    try {
      const profile = await fetchSessionProfile(player.id, accountType);
      url = textureUrlFromProfile(profile, 'CAPE', accountType);
    } catch {
      // The network layer has logged the error. The player is shown without a cape.
    }
    if (!url) return null;
    try {
      const cape = await fetchBytes(url);
      return isPng(cape) ? cape : null;
    } catch (error) {
      log.debug(`Cape download failed for ${uuid}: ${errorMessage(error)}`);
      return null;
    }
  }

  /** Checks whether the active account's skin was changed elsewhere. */
  async revalidateActiveSkin(uuid: string, accountType: AccountType): Promise<void> {
    const player = toPlayer(uuid, accountType);
    if (!player) return;
    const cached = await this.#read(player);
    await this.#revalidate(player, cached?.bytes ?? new Uint8Array());
  }

  /** The cached skin of a Microsoft account, if it comes from this address. */
  async getSkinAt(uuid: string, address: string): Promise<Uint8Array | null> {
    const player = toPlayer(uuid, 'microsoft');
    return (player && (await this.#readAt(player, address))) ?? null;
  }

  /**
   * Caches the skin that a Microsoft account wears. An uploaded skin is cached as it was sent: the
   * services may recompress it, and the launcher would take the result for another skin.
   */
  storeSkin(uuid: string, bytes: Uint8Array, address: string | undefined): void {
    const player = toPlayer(uuid, 'microsoft');
    if (!player || !isPng(bytes)) return;
    try {
      this.#write(player, bytes, address);
    } catch (error) {
      log.warn(`Failed to write skin cache for ${uuid}: ${errorMessage(error)}`);
      return;
    }
    this.#forgetTrouble(player);
    tellChange(player);
  }

  /** Called when a Microsoft account no longer wears a skin of its own. */
  removeCachedSkin(uuid: string): void {
    const player = toPlayer(uuid, 'microsoft');
    if (!player) return;
    try {
      removeFileSync(this.#addressFileOf(player));
      removeFileSync(this.#fileOf(player));
    } catch (error) {
      // The old skin may then be shown until the player wears another one.
      log.debug(`Failed to remove the cached skin of ${uuid}: ${errorMessage(error)}`);
    }
    this.#forgetTrouble(player);
    tellChange(player);
  }

  async #fetchFirst(player: Player): Promise<Uint8Array | null> {
    const skin = await this.#download(player, { reload: false });
    if (skin === 'none') this.#withoutSkin.add(player.key);
    return typeof skin === 'string' ? null : skin;
  }

  async #revalidate(player: Player, current: Uint8Array): Promise<void> {
    const { key } = player;
    if (this.#revalidating.has(key)) return;
    const failedAt = this.#failedAt.get(key) ?? -Infinity;
    if (isFresh(failedAt, SKIN_NEGATIVE_WINDOW_MS, this.#clock.now())) return;
    this.#revalidating.add(key);
    try {
      const fresh = await this.#download(player, { reload: true });
      if (typeof fresh === 'string') this.#failedAt.set(key, this.#clock.now());
      else if (!isSame(fresh, current)) tellChange(player);
    } finally {
      this.#revalidating.delete(key);
    }
  }

  /** Gets the skin from the services and caches it. */
  async #download(player: Player, { reload }: { reload: boolean }): Promise<Download> {
    const { uuid, id, accountType } = player;
    const cache = reload ? 'no-store' : 'default';
    let profile: unknown;
    try {
      profile = await fetchSessionProfile(id, accountType, { cache });
    } catch (error) {
      const kind = error instanceof FetchError ? ` (${error.kind})` : '';
      log.debug(`Profile fetch failed${kind} for ${uuid}: ${errorMessage(error)}`);
      return 'failed';
    }
    const url = textureUrlFromProfile(profile, 'SKIN', accountType);
    if (!url) {
      log.debug(`No skin texture on profile for ${uuid}`);
      return 'none';
    }
    const kept = await this.#readAt(player, url);
    if (kept) {
      this.#forgetTrouble(player);
      await this.#markChecked(player);
      return kept;
    }
    let bytes: Uint8Array;
    try {
      bytes = await fetchBytes(url, { cache });
    } catch (error) {
      log.debug(`Skin download failed for ${uuid}: ${errorMessage(error)}`);
      return 'failed';
    }
    if (!isPng(bytes)) return 'failed';
    this.#forgetTrouble(player);
    try {
      this.#write(player, bytes, url);
    } catch (error) {
      log.warn(`Failed to persist skin for ${uuid}: ${errorMessage(error)}`);
    }
    return bytes;
  }

  async #read(player: Player): Promise<CachedSkin | undefined> {
    const file = this.#fileOf(player);
    try {
      const [bytes, { mtimeMs }] = await Promise.all([readFile(file), stat(file)]);
      // A crash may leave an empty file, and earlier versions also saved what network filters answered.
      return isPng(bytes) ? { bytes, storedAt: mtimeMs } : undefined;
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') log.debug(`Can't read ${file}:`, errorMessage(error));
      return undefined;
    }
  }

  /** The cached skin, if it comes from this address: the picture at an address never changes. */
  async #readAt(player: Player, address: string): Promise<Uint8Array | undefined> {
    const texture = toTextureAddress(address)?.href;
    if (!texture) return undefined;
    const kept = await readFile(this.#addressFileOf(player), 'utf8').catch(() => undefined);
    return kept === texture ? (await this.#read(player))?.bytes : undefined;
  }

  #write(player: Player, bytes: Uint8Array, address: string | undefined): void {
    const texture = address && toTextureAddress(address)?.href;
    // The old address is deleted first: after a crash, it must not lie beside the new picture.
    removeFileSync(this.#addressFileOf(player));
    writeBytesAtomic(this.#fileOf(player), bytes);
    if (texture) writeTextAtomic(this.#addressFileOf(player), texture);
  }

  async #markChecked(player: Player): Promise<void> {
    const now = new Date(this.#clock.now());
    // If this fails, the skin is only checked again sooner.
    await utimes(this.#fileOf(player), now, now).catch(() => {});
  }

  #fileOf({ id }: Player): string {
    return path.join(this.#folder, `${id}.png`);
  }

  #addressFileOf({ id }: Player): string {
    return path.join(this.#folder, `${id}.address`);
  }

  #forgetTrouble({ key }: Player): void {
    this.#withoutSkin.delete(key);
    this.#failedAt.delete(key);
  }
}

/** Undefined for an id that no player can have. */
function toPlayer(uuid: string, accountType: AccountType): Player | undefined {
  const id = normalizeUuid(String(uuid));
  if (!/^[0-9a-f]{32}$/.test(id)) return undefined;
  return { uuid, id, accountType, key: `${accountType}:${id}` };
}

function isSame(a: Uint8Array, b: Uint8Array): boolean {
  return Buffer.compare(a, b) === 0;
}

function tellChange({ uuid, accountType }: Player): void {
  broadcastToWindows('skin:updated', { uuid, accountType });
}

export const getSkinCache = service(() => new SkinCache({ folder: SKIN_CACHE_DIR }));
