import type { AppearanceRequest, SkinPreset } from '../../../bridge/records/skins.ts';
import { DEFAULT_SKINS, type DefaultSkin } from './default-skins.ts';
import type { Look } from './player-model.ts';
import { findEquippedPreset, resolveCapeChoice } from './preset-match.ts';
import { PresetPictures } from './preset-pictures.svelte.ts';
import { bytesOfPngDataUrl, skinPreviewKey } from './skin-pictures.ts';
import type { SkinPreviewRequest } from './skin-preview-renderer.svelte.ts';
import { skinStore } from './skin-store.svelte.ts';

interface SkinSelection {
  kind: 'preset' | 'default';
  id: string;
}

/** The look that the player has picked on the skins page, until it is put on. */
export class SkinChoice {
  /** Null stands for the worn look. */
  #selection = $state.raw<SkinSelection | null>(null);
  readonly pictures = new PresetPictures();

  /** The id of the saved skin that the account wears. */
  readonly equippedId = $derived(
    findEquippedPreset(
      skinStore.presets,
      skinStore.currentTextureId,
      skinStore.currentVariant,
      skinStore.currentCapeId,
    ),
  );

  readonly preset: SkinPreset | undefined = $derived.by(() => {
    const id = this.#selection ? this.#idOf('preset') : this.equippedId;
    return skinStore.presets.find((preset) => preset.id === id);
  });

  readonly defaultSkin: DefaultSkin | undefined = $derived(
    DEFAULT_SKINS.find(({ id }) => id === this.#idOf('default')),
  );

  /** Something else than the worn look is picked. */
  readonly isDirty = $derived(
    this.defaultSkin !== undefined || (this.preset && this.preset.id !== this.equippedId) === true,
  );

  readonly look: Look = $derived.by(() => {
    const { preset, defaultSkin } = this;
    const { currentCapeId, capePictures, currentSkinUrl, offlineCapeUrl } = skinStore;
    const capeId = preset ? resolveCapeChoice(preset.cape, currentCapeId) : currentCapeId;
    const presetUrl = preset && this.pictures.of(preset);
    return {
      skinUrl: defaultSkin?.url ?? presetUrl ?? currentSkinUrl,
      capeUrl: (capeId && capePictures.textures.get(capeId)) || offlineCapeUrl,
      variant: (defaultSkin ?? preset)?.variant ?? skinStore.currentVariant,
    };
  });

  /** Null goes back to what is worn. */
  select(selection: SkinSelection | null): void {
    if (skinStore.busy) return;
    this.#selection = selection;
    skinStore.clearFeedback();
  }

  /** Called when another account has become the active one. */
  reset(): void {
    this.#selection = null;
  }

  async apply(): Promise<void> {
    const look = this.#request();
    if (look && (await skinStore.apply(look))) this.#selection = null;
  }

  /** What the tile of a saved skin shows; undefined while its pictures are loading. */
  previewOf(preset: SkinPreset): SkinPreviewRequest | undefined {
    const skinUrl = this.pictures.of(preset);
    if (!skinUrl) return undefined;
    const { textureId, variant } = preset;
    const capeId = resolveCapeChoice(preset.cape, skinStore.currentCapeId);
    return withCape({ textureId, skinUrl, variant }, capeId);
  }

  /** Includes the worn cape, since putting on a default skin doesn't change the cape. */
  previewOfDefault({ id, url, variant }: DefaultSkin): SkinPreviewRequest | undefined {
    const skin = { textureId: `default-${id}`, skinUrl: url, variant };
    return withCape(skin, skinStore.currentCapeId);
  }

  #idOf(kind: SkinSelection['kind']): string | null {
    return this.#selection?.kind === kind ? this.#selection.id : null;
  }

  #request(): AppearanceRequest | undefined {
    const { defaultSkin, preset } = this;
    if (defaultSkin) {
      const bytes = bytesOfPngDataUrl(defaultSkin.url);
      return { texture: { kind: 'bytes', bytes }, variant: defaultSkin.variant };
    }
    if (!preset) return undefined;
    const { id, variant, cape } = preset;
    return {
      texture: { kind: 'preset', id },
      variant,
      capeId: resolveCapeChoice(cape, undefined),
    };
  }
}

/**
 * Adds the cape to a skin's preview. Returns undefined until the cape's picture has come: otherwise
 * each skin would be drawn twice. A cape that can't be loaded isn't drawn.
 */
function withCape(
  {
    textureId,
    skinUrl,
    variant,
  }: { textureId: string } & Omit<SkinPreviewRequest, 'key' | 'capeUrl'>,
  capeId: string | null,
): SkinPreviewRequest | undefined {
  const { appearance, capePictures } = skinStore;
  const capeUrl = (capeId && capePictures.textures.get(capeId)) || null;
  const isBare = appearance !== null && capeId === null;
  if (!capeUrl && !isBare && !capePictures.isReady) return undefined;
  return { key: skinPreviewKey(textureId, variant, capeUrl && capeId), skinUrl, capeUrl, variant };
}
