/**
 * The order in which the player has asked for games. When a game that must be installed first is
 * ready, he may have long gone on to another.
 */
export class LaunchWishes {
  readonly #getActiveInstances: () => string[];
  /** The number of the last wish; earlier ones have lower numbers. */
  #last = 0;
  /** By instance, until the game is launched. */
  readonly #waiting = new Map<string, number>();
  readonly #launched = new Map<string, number>();

  constructor(getActiveInstances: () => string[]) {
    this.#getActiveInstances = getActiveInstances;
  }

  /** The game is to start once it is installed. */
  wait(instanceId: string): number {
    this.#waiting.set(instanceId, ++this.#last);
    return this.#last;
  }

  /** The game is not to start any more. */
  drop(instanceId: string): void {
    this.#waiting.delete(instanceId);
  }

  launch(instanceId: string): void {
    this.#launched.set(instanceId, this.#waiting.get(instanceId) ?? ++this.#last);
    this.#waiting.delete(instanceId);
  }

  isLast(wish: number): boolean {
    return wish === this.#last;
  }

  /** Whether a game that the player asked for after this wish is already running or starting. */
  isOvertaken(wish: number): boolean {
    return this.#getActiveInstances().some((id) => (this.#launched.get(id) ?? 0) > wish);
  }
}
