import type { Field } from './star.ts';

const COLOR = '#ffffff';
/** In pixels for each frame. The fastest stars are 1.5 times as fast. */
const SLOWEST = 15;
/** In frames. */
const LIFETIME = 100;
/** The age, in frames, at which the tail begins to shrink. */
const TURN = LIFETIME * 0.7;
const LONGEST_TAIL = 20;
/** In pixels: a star that is this far outside the field is gone. */
const MARGIN = 100;

export class ShootingStar {
  #x: number;
  #y: number;
  readonly #vx: number;
  readonly #vy: number;
  #age = 0;
  #tail = 0;

  /** Starts just outside one of the four edges and flies inwards. */
  constructor(field: Field) {
    const speed = SLOWEST * (1 + Math.random() * 0.5);
    const angle = Math.PI / 4 + (Math.random() - 0.5) * 0.5;
    const inwards = { x: Math.cos(angle) * speed, y: Math.sin(angle) * speed };
    const sideways = Math.random() < 0.5 ? -1 : 1;
    const edge = Math.floor(Math.random() * 4);
    if (edge % 2 === 0) {
      const isTop = edge === 0;
      this.#x = Math.random() * field.width;
      this.#y = isTop ? -10 : field.height + 10;
      this.#vx = inwards.x * sideways;
      this.#vy = isTop ? inwards.y : -inwards.y;
    } else {
      const isRight = edge === 1;
      this.#x = isRight ? field.width + 10 : -10;
      this.#y = Math.random() * field.height;
      this.#vx = isRight ? -inwards.x : inwards.x;
      this.#vy = inwards.y * sideways;
    }
  }

  /** Returns whether the star is still visible. */
  move(field: Field): boolean {
    this.#x += this.#vx;
    this.#y += this.#vy;
    this.#age++;
    const growth = this.#age < TURN ? 0.5 : -0.5;
    this.#tail = Math.min(LONGEST_TAIL, Math.max(0, this.#tail + growth));
    return (
      this.#age < LIFETIME &&
      this.#x > -MARGIN &&
      this.#x < field.width + MARGIN &&
      this.#y > -MARGIN &&
      this.#y < field.height + MARGIN
    );
  }

  draw(context: CanvasRenderingContext2D): void {
    const endX = this.#x - this.#vx * this.#tail;
    const endY = this.#y - this.#vy * this.#tail;
    const trail = context.createLinearGradient(this.#x, this.#y, endX, endY);
    trail.addColorStop(0, COLOR);
    trail.addColorStop(1, 'transparent');
    context.shadowBlur = 0;
    context.strokeStyle = trail;
    context.lineWidth = 1;
    context.lineCap = 'round';
    context.beginPath();
    context.moveTo(this.#x, this.#y);
    context.lineTo(endX, endY);
    context.stroke();

    context.fillStyle = COLOR;
    context.shadowColor = COLOR;
    context.shadowBlur = 10;
    context.beginPath();
    context.arc(this.#x, this.#y, 1, 0, Math.PI * 2);
    context.fill();
  }
}
