import { SvelteMap } from 'svelte/reactivity';
import type { AccountSummary, AccountType } from '../../../bridge/records/accounts.ts';
import { api } from '../../base/api.ts';
import { networkStatusStore } from '../../base/network/network-status-store.svelte.ts';
import { renderSkinHead } from './skin-pictures.ts';

interface Player {
  type: AccountType;
  isLoading: boolean;
  /** The skin may have changed since it was asked for. */
  isOutdated: boolean;
  /** False also if the services could not be asked. */
  hasSkin: boolean;
}

/** Pictures of players' heads, by uuid. Each is made once, and again when the skin changes. */
export class AvatarCache {
  /** Data URLs; null while a head loads, and when there is none. */
  readonly #heads = new SvelteMap<string, string | null>();
  readonly #players = new Map<string, Player>();
  readonly #renderHead: typeof renderSkinHead;

  constructor(renderHead = renderSkinHead) {
    this.#renderHead = renderHead;
    api.skin.onUpdated(({ uuid }) => this.invalidate(uuid));
    networkStatusStore.onReconnect(() => {
      for (const [uuid, player] of this.#players) if (!player.hasSkin) this.invalidate(uuid);
    });
  }

  /** The picture's data URL, or null while there is none. Loads it when it is first asked for. */
  ensure({ uuid, type }: Pick<AccountSummary, 'uuid' | 'type'>): string | null {
    if (!uuid) return null;
    const head = this.#heads.get(uuid);
    // Components call this while they render, when Svelte allows no change of state.
    if (head === undefined) queueMicrotask(() => this.#begin(uuid, type));
    return head ?? null;
  }

  /** Loads a head again if it was loaded before. The old one is shown until that is done. */
  invalidate(uuid: string): void {
    const player = this.#players.get(uuid);
    if (player) void this.#load(uuid, player);
  }

  clear(): void {
    this.#heads.clear();
  }

  #begin(uuid: string, type: AccountType): void {
    if (this.#heads.has(uuid)) return;
    this.#heads.set(uuid, null);
    const player = this.#players.get(uuid) ?? {
      type,
      isLoading: false,
      isOutdated: false,
      hasSkin: false,
    };
    player.type = type;
    this.#players.set(uuid, player);
    void this.#load(uuid, player);
  }

  async #load(uuid: string, player: Player): Promise<void> {
    player.isOutdated = true;
    if (player.isLoading) return;
    player.isLoading = true;
    while (player.isOutdated) {
      player.isOutdated = false;
      this.#heads.set(uuid, await this.#draw(uuid, player));
    }
    player.isLoading = false;
  }

  async #draw(uuid: string, player: Player): Promise<string | null> {
    player.hasSkin = false;
    try {
      const skin = await api.skin.get(uuid, player.type);
      player.hasSkin = skin !== null;
      return await this.#renderHead(skin ?? (await defaultSkinOf(uuid)));
    } catch {
      // The avatar then shows the player's initial.
      return null;
    }
  }
}

async function defaultSkinOf(uuid: string): Promise<Uint8Array> {
  // Loaded late, so that the first paint needn't wait: most players have a skin of their own.
  const { fetchDefaultSkinBytes } = await import('./default-skins.ts');
  const skin = fetchDefaultSkinBytes(uuid);
  if (!skin) throw new Error(`There is no default skin for ${uuid}`);
  return skin;
}

export const avatarCache = new AvatarCache();
