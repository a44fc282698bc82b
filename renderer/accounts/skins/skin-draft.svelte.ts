import type { SkinVariant } from '../../../bridge/records/accounts.ts';
import type { ServiceResultCode } from '../../../bridge/records/service-result.ts';
import { MAX_SKIN_BYTES, type PresetCape, type SkinPreset } from '../../../bridge/records/skins.ts';
import { pngBytesToDataUrl, variantOf } from './skin-pictures.ts';
import { skinStore } from './skin-store.svelte.ts';

interface Subject {
  /** For a new skin the player picks a picture. An edited skin keeps its picture. */
  mode: 'create' | 'edit';
  /** The saved skin to change. If undefined, as for new and default skins, saving creates one. */
  preset?: SkinPreset;
  bytes?: Uint8Array;
  variant?: SkinVariant;
  /** The data URL of what is shown until a picture is picked. */
  skinUrl: string | null;
}

/** A skin while it is in the editor. */
export class SkinDraft {
  readonly mode: Subject['mode'];
  readonly #preset: SkinPreset | undefined;
  #bytes = $state.raw<Uint8Array>();
  #skinUrl = $state<string | null>(null);
  #isSaving = $state(false);
  #failure = $state<ServiceResultCode | null>(null);
  variant = $state<SkinVariant>('classic');
  cape = $state.raw<PresetCape>({ mode: 'none' });

  readonly canSave = $derived.by(() => {
    if (this.#isSaving) return false;
    if (!this.#preset) return this.#bytes !== undefined;
    return this.variant !== this.#preset.variant || !isSameCape(this.cape, this.#preset.cape);
  });

  constructor({ mode, preset, bytes, variant, skinUrl }: Subject) {
    this.mode = mode;
    this.#preset = preset;
    this.#bytes = bytes;
    this.#skinUrl = skinUrl;
    this.variant = preset?.variant ?? variant ?? 'classic';
    this.cape = preset && preset.cape.mode !== 'keep' ? preset.cape : wornCape();
  }

  get skinUrl(): string | null {
    return this.#skinUrl;
  }

  get isSaving(): boolean {
    return this.#isSaving;
  }

  /** Why the chosen file was refused, or why the skin could not be saved. */
  get failure(): ServiceResultCode | null {
    return this.#failure;
  }

  async pick(file: File): Promise<void> {
    if (file.size > MAX_SKIN_BYTES) {
      this.#failure = 'PAYLOAD_TOO_LARGE';
      return;
    }
    let bytes: Uint8Array;
    try {
      bytes = new Uint8Array(await file.arrayBuffer());
    } catch (error) {
      console.error('The picked picture could not be read:', error);
      return;
    }
    this.variant = await variantOf(bytes);
    this.#bytes = bytes;
    this.#skinUrl = pngBytesToDataUrl(bytes);
    this.#failure = null;
  }

  /** Returns the saved skin; null when it could not be saved. */
  async save(): Promise<SkinPreset | null> {
    if (!this.canSave) return null;
    this.#isSaving = true;
    const { variant, cape } = this;
    const saved = this.#preset
      ? await skinStore.update(this.#preset.id, { variant, cape })
      : await skinStore.create({ bytes: this.#bytes!, variant, cape });
    this.#isSaving = false;
    this.#failure = saved ? null : (skinStore.errorCode ?? 'ERROR');
    return saved;
  }
}

/** Returns the worn cape, or "keep" while it isn't known which one is worn. */
function wornCape(): PresetCape {
  if (!skinStore.appearance) return { mode: 'keep' };
  const id = skinStore.currentCapeId;
  return id ? { mode: 'id', id } : { mode: 'none' };
}

function isSameCape(a: PresetCape, b: PresetCape): boolean {
  return a.mode === b.mode && (a.mode !== 'id' || a.id === (b as typeof a).id);
}
