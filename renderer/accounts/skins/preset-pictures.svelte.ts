import type { SkinPreset } from '../../../bridge/records/skins.ts';
import { pngBytesToDataUrl } from './skin-pictures.ts';
import { skinStore } from './skin-store.svelte.ts';

/** The pictures of saved skins. Several saved skins may have the same picture. */
export class PresetPictures {
  /** Data URLs by texture id. */
  #addresses = $state.raw<ReadonlyMap<string, string>>(new Map());
  #lastPass = 0;

  of({ textureId }: SkinPreset): string | null {
    return this.#addresses.get(textureId) ?? null;
  }

  /** Loads the missing pictures of these saved skins, and forgets those of all others. */
  async follow(presets: readonly SkinPreset[]): Promise<void> {
    const pass = ++this.#lastPass;
    const known = this.#addresses;
    const wanted = new Map(presets.map(({ id, textureId }) => [textureId, id]));
    this.#addresses = new Map([...known].filter(([textureId]) => wanted.has(textureId)));
    for (const [textureId, id] of wanted) {
      if (known.has(textureId)) continue;
      const picture = await skinStore.presetTexture(id);
      if (pass !== this.#lastPass) return;
      if (picture) {
        this.#addresses = new Map([...this.#addresses, [textureId, pngBytesToDataUrl(picture)]]);
      }
    }
  }
}
