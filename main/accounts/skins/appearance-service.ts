import type { AccountSummary, SkinVariant } from '../../../bridge/records/accounts.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import type { Appearance, AppearanceRequest, PresetCape } from '../../../bridge/records/skins.ts';
import { service } from '../../base/service.ts';
import { endpointTable } from '../../core/endpoints.ts';
import { getAccountManager, type AccountManager } from '../signin/account-manager.ts';
import { readProfileRequest, runProfileRequest, type ProfileRequest } from './profile-request.ts';
import { getSkinCache, type SkinCache } from './skin-cache.ts';
import { textureIdOf, validateSkinPng } from './skin-picture.ts';
import { getSkinPresetStore, type SkinPresetStore } from './skin-preset-store.ts';
import { fetchTexture } from './texture-download.ts';

type AppearanceResult = ServiceResult<Appearance>;

const UPLOAD_REFUSALS = {
  400: 'INVALID_IMAGE',
  413: 'PAYLOAD_TOO_LARGE',
  415: 'INVALID_IMAGE',
  422: 'INVALID_IMAGE',
} as const;

/**
 * What the active Microsoft account wears. Without such an account every answer is "FORBIDDEN";
 * no method fails when the network or a service is missing.
 */
export class AppearanceService {
  readonly #accounts: AccountManager;
  readonly #skins: SkinCache;
  readonly #presets: SkinPresetStore;
  /** Worn skins that have already been saved as a preset. Each is "<uuid> <texture id>". */
  readonly #savedPictures = new Set<string>();

  constructor(options: { accounts: AccountManager; skins: SkinCache; presets: SkinPresetStore }) {
    this.#accounts = options.accounts;
    this.#skins = options.skins;
    this.#presets = options.presets;
  }

  getAppearance(): Promise<AppearanceResult> {
    return this.#request(this.#active(), readProfileRequest());
  }

  uploadSkin(bytes: Uint8Array, variant: SkinVariant): Promise<AppearanceResult> {
    return this.#upload(this.#active(), bytes, variant);
  }

  /** Back to the game's own skin. */
  async resetSkin(): Promise<AppearanceResult> {
    const result = await this.#request(this.#active(), {
      url: endpointTable.MINECRAFT_ACTIVE_SKIN_URL,
      label: 'DELETE /profile/skins/active',
      method: 'DELETE',
    });
    if (result.data) this.#skins.removeCachedSkin(result.data.uuid);
    return result;
  }

  equipCape(capeId: string): Promise<AppearanceResult> {
    return this.#changeCape(this.#active(), capeId);
  }

  unequipCape(): Promise<AppearanceResult> {
    return this.#changeCape(this.#active(), null);
  }

  /**
   * Puts a look's skin and cape on the account that is active when this is called. What the account
   * already wears isn't sent again. Before a new skin is put on, `beforeReplaced` receives the old
   * look, unless the old look was saved before.
   */
  async applyAppearance(
    look: AppearanceRequest,
    beforeReplaced: (worn: Appearance) => Promise<void>,
  ): Promise<AppearanceResult> {
    const account = this.#active();
    if (!account) return { code: 'FORBIDDEN' };
    const { texture, variant, capeId } = look;
    const chosen = texture.kind === 'current' ? undefined : this.#pictureOf(account, texture);
    if (chosen === null) return { code: 'NOT_FOUND' };
    const worn = await this.#request(account, readProfileRequest());
    if (!worn.data) return worn;
    const { uuid, skin } = worn.data;
    const wornPicture = skin ? await this.#bringInStep(uuid, skin.url) : null;

    const wanted = chosen ?? wornPicture;
    const isOtherModel = variant !== (skin?.variant ?? 'classic');
    const isOtherPicture =
      chosen && (!wornPicture || textureIdOf(chosen) !== textureIdOf(wornPicture));
    let result = worn;
    if (isOtherPicture || isOtherModel) {
      if (!wanted) return { code: 'NOT_FOUND' };
      // Without its picture, the worn look can't be saved. A look that was saved before isn't saved
      // again: the player may have deleted it since, and it must not come back.
      const isUnsaved =
        wornPicture && !this.#savedPictures.has(`${uuid} ${textureIdOf(wornPicture)}`);
      if (isUnsaved) await beforeReplaced(worn.data);
      result = await this.#upload(account, wanted, variant);
      if (!result.data) return result;
    }
    if (capeId === undefined || capeId === result.data!.activeCapeId) return result;
    const cape = await this.#changeCape(account, capeId);
    return cape.code !== 'SUCCESS' && result !== worn ? { ...result, partial: 'cape' } : cape;
  }

  /** Saves the worn look as a preset if no preset matches it. Returns whether one was added. */
  async ensureWornSaved({ uuid, skin, activeCapeId }: Appearance): Promise<boolean> {
    // Downloads the skin, unless the cached one comes from the same address.
    const bytes = skin && (await this.#bringInStep(uuid, skin.url));
    if (!bytes) return false;
    const { variant } = skin;
    const worn = { textureId: textureIdOf(bytes), variant, capeId: activeCapeId };
    const isNew = !this.#presets.findMatching(uuid, worn);
    const cape: PresetCape = activeCapeId ? { mode: 'id', id: activeCapeId } : { mode: 'none' };
    if (isNew && !this.#presets.create(uuid, { bytes, variant, cape })) return false;
    this.#savedPictures.add(`${uuid} ${worn.textureId}`);
    return isNew;
  }

  /** Caches the active account's skin from `url`. Without a `url`, removes the cached skin. */
  async refreshActiveAvatar(url: string | null | undefined): Promise<Uint8Array | null> {
    const account = this.#active();
    if (!account) return null;
    if (url) return this.#bringInStep(account.uuid, url);
    this.#skins.removeCachedSkin(account.uuid);
    return null;
  }

  #active(): AccountSummary | null {
    return this.#accounts.getActiveMicrosoftAccount();
  }

  async #upload(
    account: AccountSummary | null,
    bytes: Uint8Array,
    variant: SkinVariant,
  ): Promise<AppearanceResult> {
    if (!account) return { code: 'FORBIDDEN' };
    const problem = validateSkinPng(bytes);
    if (problem) return { code: problem };
    const form = new FormData();
    form.append('variant', variant);
    form.append('file', new Blob([new Uint8Array(bytes)], { type: 'image/png' }), 'skin.png');
    const result = await this.#request(account, {
      url: endpointTable.MINECRAFT_SKINS_URL,
      label: 'POST /profile/skins',
      method: 'POST',
      body: form,
      refusals: UPLOAD_REFUSALS,
    });
    if (result.data) {
      const { uuid, skin } = result.data;
      this.#skins.storeSkin(uuid, bytes, skin?.url);
    }
    return result;
  }

  #changeCape(account: AccountSummary | null, capeId: string | null): Promise<AppearanceResult> {
    const url = endpointTable.MINECRAFT_ACTIVE_CAPE_URL;
    if (capeId === null) {
      return this.#request(account, {
        url,
        label: 'DELETE /profile/capes/active',
        method: 'DELETE',
      });
    }
    return this.#request(account, {
      url,
      label: 'PUT /profile/capes/active',
      method: 'PUT',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ capeId }),
    });
  }

  async #request(
    account: AccountSummary | null,
    request: ProfileRequest,
  ): Promise<AppearanceResult> {
    return account ? runProfileRequest(this.#accounts, account.id, request) : { code: 'FORBIDDEN' };
  }

  #pictureOf(
    { uuid }: AccountSummary,
    texture: Exclude<AppearanceRequest['texture'], { kind: 'current' }>,
  ): Uint8Array | null {
    return texture.kind === 'bytes' ? texture.bytes : this.#presets.getTexture(uuid, texture.id);
  }

  /** Returns the picture at a skin's address and caches it. Null if it can't be downloaded. */
  async #bringInStep(uuid: string, url: string): Promise<Uint8Array | null> {
    const kept = await this.#skins.getSkinAt(uuid, url);
    if (kept) return kept;
    const picture = await fetchTexture(url);
    if (!picture) return null;
    this.#skins.storeSkin(uuid, picture, url);
    return picture;
  }
}

export const getAppearanceService = service(
  () =>
    new AppearanceService({
      accounts: getAccountManager(),
      skins: getSkinCache(),
      presets: getSkinPresetStore(),
    }),
);
