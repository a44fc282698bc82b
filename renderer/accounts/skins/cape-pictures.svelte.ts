import type { CapeInfo } from '../../../bridge/records/skins.ts';
import { api } from '../../base/api.ts';
import { withFallback } from '../service-answer.ts';
import { pngBytesToDataUrl, renderCapeFront } from './skin-pictures.ts';

type Addresses = ReadonlyMap<string, string>;

/** The pictures of an account's capes, as data URLs by the capes' ids. */
export class CapePictures {
  #textures = $state.raw<Addresses>(new Map());
  #fronts = $state.raw<Addresses>(new Map());
  #isReady = $state(false);

  /** Whole textures, for 3D models. */
  get textures(): Addresses {
    return this.#textures;
  }

  /** Only the fronts, for buttons. */
  get fronts(): Addresses {
    return this.#fronts;
  }

  /** True once every picture has either been loaded or failed to load. */
  get isReady(): boolean {
    return this.#isReady;
  }

  reset(): void {
    this.#textures = new Map();
    this.#fronts = new Map();
    this.#isReady = false;
  }

  /** Loads the pictures that are still missing. Changes nothing once `isWanted` returns false. */
  async load(capes: readonly CapeInfo[], isWanted: () => boolean): Promise<void> {
    const textures = new Map(this.#textures);
    const fronts = new Map(this.#fronts);
    for (const { id, url } of capes) {
      if (textures.has(id)) continue;
      const cape = await withFallback(api.skin.fetchTexture(url), null);
      // A cape whose picture can't be read is left out, like one that can't be loaded.
      const front = cape && (await renderCapeFront(cape).catch(() => null));
      if (!isWanted()) return;
      if (!cape || !front) continue;
      textures.set(id, pngBytesToDataUrl(cape));
      fronts.set(id, front);
    }
    if (!isWanted()) return;
    if (textures.size > this.#textures.size) {
      this.#textures = textures;
      this.#fronts = fronts;
    }
    this.#isReady = true;
  }
}
