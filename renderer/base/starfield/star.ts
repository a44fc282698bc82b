import { hexToRgb, isValidHexColor, type Rgb } from '../theme/colors.ts';

/** In pixels: stars that are nearer to the pointer react to it. */
const REACH = 120;
const WHITE: Rgb = { r: 255, g: 255, b: 255 };
const GOLD = colorOf('#F5E6C4');
/** Frames for which a star stays golden before it shimmers. */
const GOLD_FRAMES = 30;
const SHIMMER = ['#E0F7FA', '#E1BEE7', '#F3E5F5', '#FFFFFF', '#E3F2FD'].map(colorOf);
const RESTING: Rgb = { r: 100, g: 100, b: 100 };
const GLOWING_SHARE = 0.1;
/** In pixels. */
const LARGEST_RADIUS = 0.6;
/** In pixels for each frame. */
const SPEED = 0.02;
/** In each frame, a star's colour moves this fraction of the way to its target colour. */
const FADE = 0.05;

export interface Field {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export class Star {
  #x: number;
  #y: number;
  #vx: number;
  #vy: number;
  readonly #baseRadius: number;
  #radius: number;
  readonly #isGlowing: boolean;
  readonly #restingColor: Rgb;
  #color: Rgb;
  #target: Rgb;
  #state: 'normal' | 'gold' | 'shimmer' = 'normal';
  #goldFrames = 0;

  constructor(field: Field, glowingColor: string) {
    this.#x = Math.random() * field.width;
    this.#y = Math.random() * field.height;
    this.#baseRadius = Math.random() * LARGEST_RADIUS + 0.2;
    this.#radius = this.#baseRadius;
    this.#vx = (Math.random() - 0.5) * SPEED;
    this.#vy = (Math.random() - 0.5) * SPEED;
    this.#isGlowing = Math.random() < GLOWING_SHARE;
    this.#color = this.#isGlowing ? colorOf(glowingColor) : WHITE;
    this.#target = this.#color;
    this.#restingColor = this.#isGlowing ? this.#color : RESTING;
  }

  move(field: Field): void {
    this.#x += this.#vx;
    this.#y += this.#vy;
    if (this.#x < 0 || this.#x > field.width) this.#vx = -this.#vx;
    if (this.#y < 0 || this.#y > field.height) this.#vy = -this.#vy;
  }

  /** Near the pointer a star grows and turns golden, then shimmers. */
  answerPointer(pointer: Point): void {
    const distance = Math.hypot(this.#x - pointer.x, this.#y - pointer.y);
    if (distance >= REACH) {
      this.#radius = this.#baseRadius;
      this.#state = 'normal';
      this.#target = this.#restingColor;
    } else {
      this.#radius = this.#baseRadius * (1 + (REACH - distance) / REACH) * 1.1;
      if (this.#state === 'normal') {
        this.#state = 'gold';
        this.#target = GOLD;
        this.#goldFrames = GOLD_FRAMES;
      } else if (this.#state === 'gold' && this.#goldFrames-- === 0) {
        this.#state = 'shimmer';
        const place = Math.floor(this.#x + this.#y) % SHIMMER.length;
        this.#target = SHIMMER.at(place)!;
      }
    }
    const { r, g, b } = this.#color;
    this.#color = {
      r: r + (this.#target.r - r) * FADE,
      g: g + (this.#target.g - g) * FADE,
      b: b + (this.#target.b - b) * FADE,
    };
  }

  draw(context: CanvasRenderingContext2D): void {
    const { r, g, b } = this.#color;
    const color = `rgb(${Math.round(r)} ${Math.round(g)} ${Math.round(b)})`;
    const isTouched = this.#state !== 'normal';
    context.fillStyle = color;
    context.shadowColor = color;
    context.shadowBlur = isTouched ? 8 : this.#isGlowing ? 4 : 0;
    context.beginPath();
    context.arc(this.#x, this.#y, this.#radius, 0, Math.PI * 2);
    context.fill();
  }
}

/** A text that isn't a colour such as "#F5E6C4" counts as white. */
function colorOf(text: string): Rgb {
  return isValidHexColor(text) ? hexToRgb(text) : WHITE;
}
