import { isFresh } from '../../../bridge/is-fresh.ts';
import type { AccountSummary, SkinVariant } from '../../../bridge/records/accounts.ts';
import type { ServiceResult, ServiceResultCode } from '../../../bridge/records/service-result.ts';
import type {
  Appearance,
  AppearanceRequest,
  CapeInfo,
  NewSkinPreset,
  SkinPreset,
} from '../../../bridge/records/skins.ts';
import { api } from '../../base/api.ts';
import { answerOf, withFallback } from '../service-answer.ts';
import { CapePictures } from './cape-pictures.svelte.ts';
import { fetchDefaultSkinBytes } from './default-skins.ts';
import { pngBytesToDataUrl, variantOf } from './skin-pictures.ts';

const REFRESH_PAUSE_MS = 5000;

/** One load of an account. Its answers are ignored once `#load` holds another load's object. */
type Load = Pick<AccountSummary, 'uuid' | 'type'>;

/**
 * What an account wears, owns and has saved, while the skins page shows it. Nothing here fails for
 * its caller: `errorCode` and `partialCape` tell what went wrong.
 */
export class SkinStore {
  /** In the player's order. */
  presets = $state.raw<readonly SkinPreset[]>([]);
  /** Null for offline accounts, and until the services have answered. */
  appearance = $state.raw<Appearance | null>(null);
  /** SHA-1 of the worn skin. Null for offline accounts, and for players without a skin. */
  currentTextureId = $state<string | null>(null);
  /** The data URL of the worn skin, or of the default skin that the game gives the player. */
  currentSkinUrl = $state<string | null>(null);
  offlineCapeUrl = $state<string | null>(null);
  readonly capePictures = new CapePictures();

  loading = $state(false);
  /** A look is being put on. */
  busy = $state(false);
  refreshing = $state(false);

  errorCode = $state<ServiceResultCode | null>(null);
  /** The last `apply` changed the skin, but failed to change the cape. */
  partialCape = $state(false);

  /** Read from the picture of the shown skin. */
  #detectedVariant = $state<SkinVariant>('classic');

  readonly currentVariant = $derived(this.appearance?.skin?.variant ?? this.#detectedVariant);
  readonly currentCapeId = $derived(this.appearance?.activeCapeId ?? null);
  readonly capes: readonly CapeInfo[] = $derived(this.appearance?.capes ?? []);

  #load: Load | undefined;
  #lastRefreshAt = 0;
  #isRevalidating = false;
  #isSubscribed = false;

  loadForAccount(account: Load | null): void {
    this.#subscribe();
    this.#reset();
    const load = account ? { uuid: account.uuid, type: account.type } : undefined;
    this.#load = load;
    this.loading = load !== undefined;
    if (!load) return;
    void this.#read(load).then(() => {
      if (this.#load === load) this.loading = false;
    });
  }

  /** Asks the services anew, unless the last refresh was only seconds ago. */
  async refreshNow(): Promise<void> {
    const load = this.#load;
    if (!load || this.busy || this.refreshing) return;
    if (isFresh(this.#lastRefreshAt, REFRESH_PAUSE_MS)) return;
    this.#lastRefreshAt = Date.now();
    this.refreshing = true;
    await this.#read(load, { force: true });
    // A failed refresh shows no error: the look on screen is as good as before.
    if (this.#load === load && this.appearance) this.errorCode = null;
    this.refreshing = false;
  }

  /** Looks whether the player has changed the skin or the cape elsewhere. */
  async revalidate(): Promise<void> {
    const load = this.#load;
    if (load?.type !== 'microsoft' || this.busy || this.#isRevalidating) return;
    this.#isRevalidating = true;
    const appearance = await this.#readAppearance(load);
    if (appearance) {
      // The error of a failed load no longer holds.
      if (!this.appearance) this.errorCode = null;
      await this.#takeProfile(load, appearance);
      await this.#readTextureId(load);
    }
    this.#isRevalidating = false;
  }

  /** Also returns true if the skin was changed but changing the cape failed. */
  async apply(look: AppearanceRequest): Promise<boolean> {
    const load = this.#load;
    if (!load || this.busy) return false;
    this.busy = true;
    this.clearFeedback();
    const { code, data, partial } = await answerOf(api.skin.apply(look));
    this.busy = false;
    const isDone = code === 'SUCCESS' && data !== undefined;
    if (this.#load?.uuid !== load.uuid) return isDone;
    if (!isDone) {
      this.errorCode = code;
      return false;
    }
    this.partialCape = partial === 'cape';
    this.#takeChange(this.#load, data);
    return true;
  }

  create(draft: NewSkinPreset): Promise<SkinPreset | null> {
    return this.#write(() => api.skin.presets.create(draft));
  }

  update(id: string, changes: Partial<NewSkinPreset>): Promise<SkinPreset | null> {
    return this.#write(() => api.skin.presets.update(id, changes));
  }

  async remove(id: string): Promise<boolean> {
    const load = this.#load;
    this.clearFeedback();
    const { ok } = await withFallback(api.skin.presets.remove(id), { ok: false });
    if (!ok && this.#load === load) this.errorCode = 'ERROR';
    return ok;
  }

  async reorder(ids: readonly string[]): Promise<void> {
    const presets = new Map(this.presets.map((preset) => [preset.id, preset]));
    // Shows the new order at once: the back end reports it a moment later.
    this.presets = ids.flatMap((id) => presets.get(id) ?? []);
    await withFallback(api.skin.presets.reorder([...ids]), { ok: false });
  }

  presetTexture(id: string): Promise<Uint8Array | null> {
    return withFallback(api.skin.presets.getTexture(id), null);
  }

  clearFeedback(): void {
    this.errorCode = null;
    this.partialCape = false;
  }

  #subscribe(): void {
    if (this.#isSubscribed) return;
    this.#isSubscribed = true;
    api.skin.presets.onUpdated((presets) => {
      if (presets.every(({ accountUuid }) => this.#isAbout(accountUuid))) this.presets = presets;
    });
    api.skin.onAppearanceUpdated((appearance) => {
      if (this.#isAbout(appearance.uuid)) this.#takeChange(this.#load!, appearance);
    });
  }

  /** The services write ids without dashes. */
  #isAbout(uuid: string): boolean {
    return this.#load?.type === 'microsoft' && this.#load.uuid.replaceAll('-', '') === uuid;
  }

  #reset(): void {
    this.presets = [];
    this.appearance = null;
    this.currentTextureId = null;
    this.currentSkinUrl = null;
    this.offlineCapeUrl = null;
    this.#detectedVariant = 'classic';
    this.capePictures.reset();
    this.clearFeedback();
  }

  #read(load: Load, { force = false } = {}): Promise<void> {
    return load.type === 'microsoft' ? this.#readMicrosoft(load) : this.#readOffline(load, force);
  }

  async #readMicrosoft(load: Load): Promise<void> {
    const appearance = await this.#readAppearance(load, { tellsErrors: true });
    if (this.#load !== load) return;
    if (appearance) {
      await this.#takeProfile(load, appearance);
    } else {
      void this.#loadCapes(load, this.capes);
      await this.#showWornSkin(load);
    }
    const presets = await withFallback(api.skin.presets.list(), []);
    if (this.#load !== load) return;
    this.presets = presets;
    await this.#readTextureId(load);
  }

  /** Returns undefined after a failure, or if the look was changed while the request ran. */
  async #readAppearance(load: Load, { tellsErrors = false } = {}): Promise<Appearance | undefined> {
    const before = this.appearance;
    const { code, data } = await answerOf(api.skin.getProfile());
    if (this.#load !== load || this.appearance !== before) return undefined;
    // The back end may know already that another account is active.
    if (data && !this.#isAbout(data.uuid)) return undefined;
    // "FORBIDDEN": no Microsoft account is active any more.
    if (tellsErrors && !data && code !== 'FORBIDDEN') this.errorCode = code;
    return data;
  }

  async #takeProfile(load: Load, appearance: Appearance): Promise<void> {
    this.appearance = appearance;
    void this.#loadCapes(load, appearance.capes);
    const address = appearance.skin?.url ?? null;
    await this.#showWornSkin(load, await withFallback(api.skin.refreshActive(address), null));
  }

  /** Shows a look that was put on in this program: the back end already has the skin. */
  #takeChange(load: Load, appearance: Appearance): void {
    this.appearance = appearance;
    void this.#loadCapes(load, appearance.capes);
    void this.#showWornSkin(load);
    void this.#readTextureId(load);
  }

  #loadCapes(load: Load, capes: readonly CapeInfo[]): Promise<void> {
    return this.capePictures.load(capes, () => this.#load === load);
  }

  async #showWornSkin(load: Load, fresh: Uint8Array | null = null): Promise<void> {
    const skin = fresh ?? (await withFallback(api.skin.get(load.uuid, 'microsoft'), null));
    await this.#showSkin(load, skin);
  }

  async #readOffline(load: Load, force: boolean): Promise<void> {
    const ask = force ? api.skin.forceRefresh : api.skin.get;
    void this.#showOfflineCape(load);
    await this.#showSkin(load, await withFallback(ask(load.uuid, 'offline'), null));
  }

  async #showOfflineCape(load: Load): Promise<void> {
    const cape = await withFallback(api.skin.getCape(load.uuid, 'offline'), null);
    if (this.#load === load) this.offlineCapeUrl = cape && pngBytesToDataUrl(cape);
  }

  /** If `skin` is null, shows the default skin that the game gives the player. */
  async #showSkin(load: Load, skin: Uint8Array | null): Promise<void> {
    const picture = skin ?? fetchDefaultSkinBytes(load.uuid);
    const variant = picture ? await variantOf(picture) : 'classic';
    if (this.#load !== load) return;
    this.currentSkinUrl = picture && pngBytesToDataUrl(picture);
    this.#detectedVariant = variant;
  }

  async #readTextureId(load: Load): Promise<void> {
    const id = await withFallback(api.skin.currentTextureId(), null);
    if (this.#load === load) this.currentTextureId = id;
  }

  async #write(ask: () => Promise<ServiceResult<SkinPreset>>): Promise<SkinPreset | null> {
    const load = this.#load;
    this.clearFeedback();
    const { code, data } = await answerOf(ask());
    if (code === 'SUCCESS' && data) return data;
    if (this.#load === load) this.errorCode = code;
    return null;
  }
}

export const skinStore = new SkinStore();
