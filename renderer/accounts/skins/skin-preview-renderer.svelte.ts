/*
 * Draws pictures of players on request and keeps them by key in a reactive map, so readers of a
 * missing key update once its picture arrives. Requests join one queue, which a single loop
 * empties one by one. The loop shares one model, built for the first picture and disposed of when
 * the queue runs dry. If building the model fails, flat heads are drawn instead from then on.
 */
import { SvelteMap } from 'svelte/reactivity';
import type { Look, PlayerModel } from './player-model.ts';
import { bytesOfPngDataUrl, renderSkinHead } from './skin-pictures.ts';

export interface SkinPreviewRequest extends Look {
  /** From `skinPreviewKey`. */
  key: string;
  skinUrl: string;
}

export interface SkinPreviewImage {
  /** A data URL. */
  url: string;
  /** Only a head, on machines that can't draw in 3D. */
  flat: boolean;
}

type Model = Pick<PlayerModel, 'photograph' | 'dispose'>;

const FLAT_SIZE = 96;

/** Takes still pictures of players, one after the other, and keeps them. */
export class SkinPreviewRenderer {
  readonly #previews = new SvelteMap<string, SkinPreviewImage>();
  readonly #makeModel: () => Promise<Model>;
  /** The keys of the pictures that wait or are being drawn. */
  readonly #pending = new Set<string>();
  readonly #queue: SkinPreviewRequest[] = [];
  #isDrawing = false;
  #model: Model | undefined;
  #isFlat = false;

  constructor(makeModel: () => Promise<Model> = makeHiddenModel) {
    this.#makeModel = makeModel;
  }

  get(key: string): SkinPreviewImage | null {
    return this.#previews.get(key) ?? null;
  }

  request(requests: readonly SkinPreviewRequest[]): void {
    for (const request of requests) {
      // A key whose drawing failed is in neither collection, so asking for it again queues it
      // again.
      if (this.#previews.has(request.key) || this.#pending.has(request.key)) continue;
      this.#pending.add(request.key);
      this.#queue.push(request);
    }
    if (!this.#isDrawing) void this.#drawAll();
  }

  /** Forgets all finished pictures but these. */
  prune(keys: ReadonlySet<string>): void {
    // Waiting pictures aren't touched: one that finishes later is stored even if its key was not
    // in `keys`.
    for (const key of this.#previews.keys()) if (!keys.has(key)) this.#previews.delete(key);
  }

  async #drawAll(): Promise<void> {
    // Set before the first await, so requests that come in during the drawing only join the queue
    // and start no second loop.
    this.#isDrawing = true;
    for (let request = this.#queue.shift(); request; request = this.#queue.shift()) {
      try {
        this.#previews.set(request.key, await this.#draw(request));
      } catch (error) {
        // The tile stays empty until its picture is requested again.
        console.warn('A skin could not be drawn:', error);
      }
      this.#pending.delete(request.key);
    }
    // No await lies between finding the queue empty and this line, so no request can slip in and
    // be left waiting.
    this.#isDrawing = false;
    this.#model?.dispose();
    this.#model = undefined;
  }

  async #draw(request: SkinPreviewRequest): Promise<SkinPreviewImage> {
    const model = await this.#ensureModel();
    if (!model) {
      const skin = bytesOfPngDataUrl(request.skinUrl);
      return { url: await renderSkinHead(skin, FLAT_SIZE), flat: true };
    }
    return { url: await model.photograph(request), flat: false };
  }

  async #ensureModel(): Promise<Model | undefined> {
    if (this.#isFlat) return undefined;
    try {
      this.#model ??= await this.#makeModel();
    } catch (error) {
      // Stays set for the life of this renderer, so the model isn't tried again for each picture.
      this.#isFlat = true;
      console.warn('Skins are shown flat, without WebGL:', error);
    }
    return this.#model;
  }
}

async function makeHiddenModel(): Promise<Model> {
  const { PlayerModel } = await import('./player-model.ts');
  return new PlayerModel(document.createElement('canvas'), {
    width: 360,
    height: 504,
    pixelRatio: 1,
  });
}

export const skinPreviewRenderer = new SkinPreviewRenderer();
