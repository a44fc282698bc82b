/*
 * Connects the pages' calls about skins, capes and saved looks to the skin cache, the appearance
 * service and the preset store. Small wrappers await a pending result, broadcast the new
 * appearance or save the worn look, and hand the same result on to the caller. Saved looks belong
 * to the active Microsoft account, which is looked up anew at each call, so calls about them get a
 * refusal or an empty answer without one. A successful change to the saved looks is followed by a
 * broadcast of the whole list.
 */
import { API } from '../../../bridge/api.ts';
import type { ServiceResult } from '../../../bridge/records/service-result.ts';
import type { Appearance, SkinPreset } from '../../../bridge/records/skins.ts';
import { errorMessage } from '../../base/errors.ts';
import { createLogger } from '../../base/log.ts';
import { broadcastToWindows, serve } from '../../core/bridge.ts';
import type { AccountManager } from '../signin/account-manager.ts';
import type { AppearanceService } from './appearance-service.ts';
import type { SkinCache } from './skin-cache.ts';
import { textureIdOf, validateSkinPng } from './skin-picture.ts';
import type { SkinPresetStore } from './skin-preset-store.ts';
import { fetchTexture } from './texture-download.ts';

const log = createLogger('Accounts/Skins');

export interface SkinRequestOptions {
  accounts: AccountManager;
  skins: SkinCache;
  appearance: AppearanceService;
  presets: SkinPresetStore;
}

export function registerSkinRequests(options: SkinRequestOptions): void {
  const { accounts, skins, appearance, presets } = options;

  const activeUuid = (): string | undefined => accounts.getActiveMicrosoftAccount()?.uuid;

  // Sends the full list and not the change, so a window can simply replace what it shows. Without
  // an active Microsoft account the list is empty.
  const tellPresets = (): void => {
    const uuid = activeUuid();
    broadcastToWindows('skin-preset:updated', uuid ? presets.list(uuid) : []);
  };

  const tellAppearance = async (
    changing: Promise<ServiceResult<Appearance>>,
  ): Promise<ServiceResult<Appearance>> => {
    const result = await changing;
    // Goes by the data and not by the code, so a change that succeeded only in part is told as
    // well. A failure without data stays with the caller.
    if (result.data) broadcastToWindows('skin:appearance-updated', result.data);
    return result;
  };

  /** Saves the worn look: if it was put on outside the launcher, the next change would lose it. */
  const saveLook = async (worn: Appearance): Promise<void> => {
    try {
      // The windows are told only if a look was really added. A look that is saved already causes
      // no broadcast.
      if (await appearance.ensureWornSaved(worn)) tellPresets();
    } catch (error) {
      // Showing or changing the skin works all the same.
      log.warn('Failed to save the worn skin:', errorMessage(error));
    }
  };

  const saveWorn = async (
    asking: Promise<ServiceResult<Appearance>>,
  ): Promise<ServiceResult<Appearance>> => {
    const result = await asking;
    if (result.data) await saveLook(result.data);
    return result;
  };

  serve(API.skin, {
    get: (uuid, accountType) => skins.getCachedSkin(uuid, accountType),
    forceRefresh: (uuid, accountType) => skins.forceRefreshSkin(uuid, accountType),
    getCape: (uuid, accountType) => skins.fetchCape(uuid, accountType),
    refreshActive: (url) => appearance.refreshActiveAvatar(url),
    getProfile: () => saveWorn(appearance.getAppearance()),
    upload: (png, variant) => tellAppearance(appearance.uploadSkin(png, variant)),
    reset: () => tellAppearance(appearance.resetSkin()),
    fetchTexture: (url) => fetchTexture(url),
    equipCape: (capeId) => tellAppearance(appearance.equipCape(capeId)),
    unequipCape: () => tellAppearance(appearance.unequipCape()),
    // saveLook is passed in so that the look worn before can be saved ahead of the change.
    // Afterwards the windows hear of the new appearance first, and then saveWorn saves the new
    // look too.
    apply: (look) => saveWorn(tellAppearance(appearance.applyAppearance(look, saveLook))),
    async currentTextureId() {
      const uuid = activeUuid();
      const worn = uuid ? await skins.getCachedSkin(uuid, 'microsoft') : null;
      // Gives null when there is no account or no skin, and the id of the picture otherwise.
      return worn && textureIdOf(worn);
    },
  });

  // The store answers null when it did nothing. What that means depends on the call: for create
  // the limit is reached, for update the id is unknown. The caller therefore names the code.
  const answerPreset = (
    preset: SkinPreset | null,
    otherwise: 'LIMIT_REACHED' | 'NOT_FOUND',
  ): ServiceResult<SkinPreset> => {
    if (!preset) return { code: otherwise };
    tellPresets();
    return { code: 'SUCCESS', data: preset };
  };

  serve(API.skin.presets, {
    list() {
      const uuid = activeUuid();
      return uuid ? presets.list(uuid) : [];
    },
    create(wanted) {
      const uuid = activeUuid();
      if (!uuid) return { code: 'FORBIDDEN' };
      // The bytes come from a page, so they are checked before the store writes them. A problem is
      // itself the result code.
      const problem = validateSkinPng(wanted.bytes);
      if (problem) return { code: problem };
      return answerPreset(presets.create(uuid, wanted), 'LIMIT_REACHED');
    },
    update(id, changes) {
      const uuid = activeUuid();
      if (!uuid) return { code: 'FORBIDDEN' };
      // A change without bytes, such as a new name, skips the check and leaves problem undefined.
      const problem = changes.bytes && validateSkinPng(changes.bytes);
      if (problem) return { code: problem };
      return answerPreset(presets.update(uuid, id, changes), 'NOT_FOUND');
    },
    remove(id) {
      const uuid = activeUuid();
      // Without an account the store is not asked and ok is false, the same answer as for an
      // unknown id.
      const ok = uuid !== undefined && presets.remove(uuid, id);
      if (ok) tellPresets();
      return { ok };
    },
    reorder(ids) {
      const uuid = activeUuid();
      if (!uuid) return { ok: false };
      presets.reorder(uuid, ids);
      tellPresets();
      return { ok: true };
    },
    getTexture(id) {
      const uuid = activeUuid();
      return uuid ? presets.getTexture(uuid, id) : null;
    },
  });
}
