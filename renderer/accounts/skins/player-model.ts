import { IdleAnimation, SkinViewer } from 'skinview3d';
import type { SkinVariant } from '../../../bridge/records/accounts.ts';

export interface Look {
  /** Data URLs. */
  skinUrl: string | null;
  capeUrl: string | null;
  variant: SkinVariant;
}

interface ModelOptions {
  /** In pixels. */
  width: number;
  height: number;
  /** If this is left out, the canvas has the resolution of the screen. */
  pixelRatio?: number;
}

/** Turned a little to the side, in radians. */
const FIRST_ANGLE = Math.PI / 6;

/**
 * A player in 3D on a canvas, not animated until `isMoving` is set. Can't be made where the browser
 * has no WebGL. Browsers allow only a few models at a time: dispose of those that aren't needed.
 */
export class PlayerModel {
  readonly #viewer: SkinViewer;
  #lastChange = 0;

  constructor(canvas: HTMLCanvasElement, options: ModelOptions) {
    this.#viewer = new SkinViewer({
      canvas,
      ...options,
      zoom: 0.9,
      fov: 40,
      renderPaused: true,
    });
    this.#viewer.playerWrapper.rotation.y = FIRST_ANGLE;
    const { controls } = this.#viewer;
    controls.enableZoom = false;
    controls.enablePan = false;
    controls.addEventListener('change', () => this.#drawIfStill());
  }

  /** A moving model breathes and slowly turns. The mouse can turn a still one, too. */
  set isMoving(isMoving: boolean) {
    if (isMoving) {
      this.#viewer.animation ??= new IdleAnimation();
      this.#viewer.autoRotate = true;
      this.#viewer.autoRotateSpeed = 0.4;
    }
    this.#viewer.renderPaused = !isMoving;
  }

  /** Fails for a picture that is no skin or no cape: then the model shows nothing. */
  async wear({ skinUrl, capeUrl, variant }: Look): Promise<void> {
    const change = ++this.#lastChange;
    try {
      const [skin, cape] = await Promise.all([skinUrl, capeUrl].map(loadPicture));
      // Pictures may come in another order than they were asked for.
      if (change !== this.#lastChange) return;
      if (skin) this.#viewer.loadSkin(skin, { model: variant === 'slim' ? 'slim' : 'default' });
      else this.#viewer.resetSkin();
      if (cape) this.#viewer.loadCape(cape);
      else this.#viewer.resetCape();
    } catch (error) {
      if (change !== this.#lastChange) return;
      this.#viewer.resetSkin();
      this.#viewer.resetCape();
      throw error;
    } finally {
      if (change === this.#lastChange) this.#drawIfStill();
    }
  }

  resize(width: number, height: number): void {
    this.#viewer.setSize(width, height);
    this.#drawIfStill();
  }

  /** The data URL of a picture of the still model. Fails like `wear`. */
  async photograph(look: Look): Promise<string> {
    await this.wear(look);
    // Must follow at once: the browser keeps a drawn picture only until the current task ends.
    return this.#viewer.canvas.toDataURL('image/webp', 0.9);
  }

  dispose(): void {
    this.#lastChange++;
    this.#viewer.dispose();
    // Otherwise the browser keeps the WebGL context until it next collects garbage.
    this.#viewer.renderer.forceContextLoss();
  }

  #drawIfStill(): void {
    if (this.#viewer.renderPaused) this.#viewer.render();
  }
}

async function loadPicture(address: string | null): Promise<HTMLImageElement | null> {
  if (!address) return null;
  const image = new Image();
  image.src = address;
  await image.decode();
  return image;
}
